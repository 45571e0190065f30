# What makes the target tesk64 the file that Windows loads: its name, its version and its symbols.
set_target_properties(tesk64 PROPERTIES PREFIX "")
target_link_options(tesk64 PRIVATE -static LINKER:--pdb=$<TARGET_FILE_DIR:tesk64>/tesk64.pdb)
