/**
 * Maps tool names to the Chinese labels shown to the user. Rows are tried from the top and the
 * first match wins, so the exact names must stay above the loose patterns at the end:
 * `update_plan` gets its own label only because its row precedes `/plan/`.
 */
const labels: [name: RegExp, label: string][] = [
  [/^(read|read_file|view_file)$/, '读取文件'],
  [/^(write|write_file|create_file)$/, '写入文件'],
  [/^(edit|multi_?edit|edit_file|search_replace|apply_patch)$/, '修改文件'],
  [/^(delete|delete_file)$/, '删除文件'],
  [/^(ls|list_dir|list_directory|glob)$/, '查看目录'],
  [/^(grep|search_files|codebase_search)$/, '搜索内容'],
  [/^(bash|shell|run_terminal_cmd|run_terminal_command)$/, '执行命令'],
  [/^web_?search$/, '搜索网页'],
  [/^web_?fetch$/, '读取网页'],
  [/^(todo_?write|update_plan)$/, '更新任务清单'],
  [/^(task|spawn_subagent)$/, '分派子任务'],
  [/^(get_command_or_subagent_output|wait_commands_or_subagents|get_task_output|wait_tasks)$/, '等待子任务'],
  [/^search_knowledge$/, '检索资料库'],
  [/^generate_image$/, '生成图片'],
  [/^generate_video$/, '生成视频'],
  [/^understand_/, '理解素材'],
  [/screenshot$/, '查看屏幕'],
  [/^(list_skills|install_skill|skill)$/, '使用技能'],
  [/^(ask_user|ask_question)/, '向你提问'],
  [/plan/, '确认实施计划'],
  [/preview/, '检查应用预览'],
  [/release|publish/, '处理应用发布'],
  [/template/, '处理应用模板'],
  [/repository/, '同步云端代码'],
];

/** The label shown for a known tool. Tools from a tool server are prefixed with the server's name. */
export function toolLabel(name: string): string | undefined {
  // Keeps the part after the last double underscore: " Srv__Read_File " becomes "read_file".
  const own = name.trim().toLowerCase().split('__').at(-1) ?? '';
  // An unmatched name gives undefined, leaving the fallback to the caller.
  return labels.find(([pattern]) => pattern.test(own))?.[1];
}
