#include "data/device.h"

#include "data/device_group.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(Device, EverySectionSurvivesLoadAndSave) {
  expectCases<Device>(
      {{R"({"id":"3000000000","name":"Gate","device_type_id":{"id":"1","name":"T1"},"rs485":{"mode":"1",)"
        R"("channels":[{"baudrate":"9600","slave_devices":[{"id":"11","name":"Slave","rs485":{"mode":"2"}}]}]},)"
        R"("device_group_id":{"id":"1","name":"All"},"parent_device_id":{"id":"9","name":"Master"},)"
        R"("version":{"product_name":"P","hardware":"1","firmware":"2","kernel":"3","firmware_rev":"4",)"
        R"("kernel_rev":"5"},"lan":{"enable_dhcp":"true","mac_addr":"00:11","ip":"10.0.0.1",)"
        R"("gateway":"10.0.0.254","subnet_mask":"255.0.0.0","server_ip":"10.0.0.2","device_port":"51211",)"
        R"("server_port":"51212","connection_mode":"1","mtu_size":"1078","baseband":"1"},)"
        R"("usb":{"enable_usb":"true","enable_usb_memory":"false"},)"
        R"("authentication":{"enable_private_auth":"true","enable_server_matching":"false",)"
        R"("matching_timeout":"5","enable_full_access":"true","auth_timeout":"10",)"
        R"("operation_modes":[{"device_id":"0","mode":"2"}],"operators":[{"level":"1"}]},)"
        R"("fingerprint":{"security_level":"2","fast_mode":"3","sensitivity":"7","show_image":"true",)"
        R"("scan_timeout":"10","detect_afterimage":"true","template_format":"2","sensor_mode":"1",)"
        R"("advanced_enrollment":"true"},"face":{"security_level":"1","sensitivity":"2",)"
        R"("use_template_image":"true","proximity_level":"3"},"videophone":{"voip_server_ip":"10.0.0.3",)"
        R"("voip_server_port":"5060","voip_display_name":"Door","voip_password":"p"},)"
        R"("card":{"byte_order":"1","use_wiegand_format":"true"},"display":{"language":"1","background":"3",)"
        R"("background_theme":"1","menu_timeout":"20","message_timeout":"2","backlight_timeout":"30",)"
        R"("display_datetime":"true","time_format":"1","volume":"50","use_voice":"true"},)"
        R"("system":{"timezone":"540","sync_time":"true","interphone_type":"1"},)"
        R"("output_signals":[{"status":"1","led":{"count":"0"},"buzzer":{"count":"0"}}],)"
        R"("trigger_actions":[{"index":"1","input_type":"0"}],"wiegand":{"wiegand_in_out":"1",)"
        R"("out_pulse_width":"2","out_pulse_interval":"3","enable_bypass_mode":"true","format_id":{"id":"4"},)"
        R"("enable_fail_code":"true","fail_code":"5"},"wlan":{"enabled":"true","operation_mode":"1","auth_type":"3","encryption_type":"4",)"
        R"("essid":"site","auth_key":"k"},"tna":{"mode":"4","required":"true","fixed_code":"16",)"
        R"("tna_keys":[{"enabled":"true","label":"In"}]}})"}});
}

TEST(Device, ValuesThatTerminalsCannotTake) {
  expectCases<Device>({
      {R"({"lan":{"ip":"10.0.0","gateway":"10:0:0:1","server_ip":"a.b.c.d","mtu_size":"1077"}})",
       R"({"lan":{"ip":"","gateway":"10:0:0:1","server_ip":"","mtu_size":"1514"}})"},
      {R"({"display":{"background":"4","background_theme":"-1"},"system":{"interphone_type":"2"}})",
       R"({"display":{"background":"0","background_theme":"0"},"system":{"interphone_type":"0"}})"},
      {R"({"tna":{"mode":"5","fixed_code":"17"}})", R"({"tna":{"mode":"1","fixed_code":"0"}})"},
      {R"({"fingerprint":{"sensitivity":"65537","fast_mode":"9"},"rs485":{"mode":"9"}})",
       R"({"rs485":{"mode":"3"},"fingerprint":{"fast_mode":"0","sensitivity":"1"}})"},
      {R"({"status":"1","parent_device_id":{"name":"x"}})", "{}"},
      {"{\"name\":\"" + std::string(193, 'a') + "\"}", "invalid length of name"},
      {"{\"wlan\":{\"essid\":\"" + std::string(33, 'a') + "\"}}", "invalid length of essid"},
      {"{\"wlan\":{\"auth_key\":\"" + std::string(65, 'a') + "\"}}", "invalid length of auth key"},
      {R"({"rs485":{"channels":[{"baudrate":"9600","slave_devices":[{"id":"1"}]},)"
       R"({"baudrate":"115200","slave_devices":[{"id":"2"}]}]}})",
       R"({"rs485":{"channels":[{"baudrate":"115200","slave_devices":[{"id":"1"},{"id":"2"}]}]}})"},
  });
}

TEST(Device, SectionsByMask) {
  const auto device = fromJson<Device>(parseJson(
      R"({"id":"1","device_group_id":{"id":"2","name":"All"},"version":{"kernel":"3"},"lan":{"ip":"10.0.0.1"},)"
      R"("rs485":{"mode":"0","channels":[{"baudrate":"9600"}]}})"));
  ptree lan;
  device.save(lan, 0x4);
  EXPECT_EQ(
      writeJson(lan, false),
      R"({"id":"1","rs485":{"mode":"0"},"device_group_id":{"id":"2","name":"All"},"lan":{"ip":"10.0.0.1"}})"
      "\n");

  for (const auto& [json, mask] : {std::pair(R"({"lan":{},"display":{}})", 0x400),
                                   {R"({"lan":{"ip":"1"},"tna":""})", 0x200004},
                                   {R"({"face":{"sensitivity":"1"},"version":{"kernel":"1"}})", 0},
                                   {R"({"system":{"timezone":"1"},"wlan":{"enabled":"1"},"usb":{}})", 0x12}})
    EXPECT_EQ(Device::getConfigMask(parseJson(json)), mask) << json;
}

// The columns of a list query: a slave takes the group of its master.
TEST(Device, GroupAndMasterFromTheirColumns) {
  const auto set = [](Device& device, const char* column, const Value& value) {
    device.setValue(Device::fields().byColumn(column)->index, value);
  };
  Device slave, master;
  set(slave, "DEVGRUID", {});
  set(slave, "PARENTDEVID", Value(9));
  set(slave, "PARENTDEVNM", Value("Master"));
  set(slave, "PARENTDEVGRUID", Value(2));
  set(slave, "PARENTDEVGRNM", Value("Gates"));
  ptree tree;
  slave.save(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"device_group_id":{"id":"2","name":"Gates"},"parent_device_id":{"id":"9","name":"Master"}})"
            "\n");
  set(master, "PARENTDEVID", Value(0));
  EXPECT_FALSE(master.isSet(Device::_PARENT_DEVICE_ID));

  EXPECT_EQ(Device::fields().toDBColumnName("lan.ip"), "IP");
  EXPECT_EQ(Device::fields().toDBColumnName("baudrate"), "RS4BRT");
  EXPECT_EQ(Device::fields().toDBColumnName("device_group_id.id"), "DEVGRUID");
  EXPECT_EQ(Device::fields().toDBColumnName("device_group_id.nm"), "DEVGRNM");
}

}  // namespace quorvex::data
