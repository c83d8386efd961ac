# Lays out a site folder: the program and everything that it finds beside itself.
install(TARGETS quorvex DESTINATION .)
install(PROGRAMS site/launcher DESTINATION .)
install(PROGRAMS site/nginx/nginx DESTINATION nginx)
install(FILES site/nginx/conf/nginx.conf DESTINATION nginx/conf)
install(DIRECTORY site/nginx/html DESTINATION nginx)
install(DIRECTORY DESTINATION firmware)
install(DIRECTORY DESTINATION resource)
install(DIRECTORY DESTINATION nginx/html/report)
install(DIRECTORY DESTINATION nginx/html/download  # nginx stores uploads there, mostly as nobody
        DIRECTORY_PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_WRITE GROUP_EXECUTE
                              WORLD_READ WORLD_WRITE WORLD_EXECUTE)
install(DIRECTORY DESTINATION nginx/logs)
install(DIRECTORY DESTINATION nginx/temp)

# These belong to the site once it has them.
install(CODE "set(source \"${PROJECT_SOURCE_DIR}/site\")")
install(CODE [[
  file(GLOB reports RELATIVE "${source}" "${source}/report/*")
  foreach(file log.conf nginx/conf/nginx_http.conf nginx/conf/nginx_https.conf ${reports})
    set(kept "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/${file}")
    if(NOT EXISTS "${kept}")
      configure_file("${source}/${file}" "${kept}" COPYONLY)
    endif()
  endforeach()
]])
