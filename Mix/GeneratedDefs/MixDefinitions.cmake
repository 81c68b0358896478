find_package(Python3 COMPONENTS Interpreter REQUIRED)

set(VORN_MIX_GENERATOR ${CMAKE_CURRENT_LIST_DIR})

# vorn_mix_definitions(TARGET DESCRIPTION file...)
#
# Makes a library of definition files: the description JxTech::g_stDESCRIPTION, and the classes of each group
# in the header "TARGET/Group.h". A changed file compiles again only what includes its group's header.
function(vorn_mix_definitions TARGET DESCRIPTION)
    set(INCLUDE_DIR ${CMAKE_CURRENT_BINARY_DIR}/${TARGET}.include)
    set(OUT ${INCLUDE_DIR}/${TARGET})
    set(FILES ${ARGN})
    list(TRANSFORM FILES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/ REGEX "^[^/]")
    set(OUTPUTS ${OUT}/${DESCRIPTION}.cpp ${OUT}/${DESCRIPTION}.h)
    foreach(FILE ${FILES})
        cmake_path(GET FILE STEM GROUP)
        list(APPEND OUTPUTS ${OUT}/${GROUP}.h)
    endforeach()

    file(GLOB GENERATOR CONFIGURE_DEPENDS ${VORN_MIX_GENERATOR}/*.py)
    add_custom_command(
        OUTPUT ${OUTPUTS}
        COMMAND Python3::Interpreter ${VORN_MIX_GENERATOR}/generate.py --out ${OUT} --name ${DESCRIPTION} ${FILES}
        DEPENDS ${FILES} ${GENERATOR}
        COMMENT "Configuration objects of ${TARGET}"
        VERBATIM)
    add_library(${TARGET} STATIC ${OUTPUTS})
    target_include_directories(${TARGET} PUBLIC ${INCLUDE_DIR})
    target_link_libraries(${TARGET} PUBLIC Mix)
endfunction()
