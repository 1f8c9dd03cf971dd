/**
 * Holds the panel's texts for each language in the same nested shape, which `I18n` walks by keys
 * such as `ui.panel.step`. The names in double braces must match the values passed in; under
 * `tools` these are members of the tool's input, such as `index` or `seconds`, plus `toolName`.
 */
export const locales = {
  'en-US': {
    ui: {
      panel: {
        ready: 'Ready',
        thinking: 'Thinking...',
        taskInput: 'Enter new task, describe steps in detail, press Enter to submit',
        userAnswerPrompt: 'Please answer the question above, press Enter to submit',
        waitingPlaceholder: 'Waiting for task to start...',
        stop: 'Stop',
        close: 'Close',
        expand: 'Expand history',
        step: 'Step {{number}}',
      },
      tools: {
        clicking: 'Clicking element [{{index}}]...',
        inputting: 'Inputting text to element [{{index}}]...',
        selecting: 'Selecting option "{{text}}"...',
        scrolling: 'Scrolling page...',
        waiting: 'Waiting {{seconds}} seconds...',
        askingUser: 'Asking user...',
        done: 'Task done',
        executing: 'Executing {{toolName}}...',
      },
    },
  },
  'zh-CN': {
    ui: {
      panel: {
        ready: '准备就绪',
        thinking: '正在思考...',
        taskInput: '输入新任务，详细描述步骤，回车提交',
        userAnswerPrompt: '请回答上面问题，回车提交',
        waitingPlaceholder: '等待任务开始...',
        stop: '终止',
        close: '关闭',
        expand: '展开历史',
        step: '步骤 {{number}}',
      },
      tools: {
        clicking: '正在点击元素 [{{index}}]...',
        inputting: '正在输入文本到元素 [{{index}}]...',
        selecting: '正在选择选项 "{{text}}"...',
        scrolling: '正在滚动页面...',
        waiting: '等待 {{seconds}} 秒...',
        askingUser: '正在询问用户...',
        done: '结束任务',
        executing: '正在执行 {{toolName}}...',
      },
    },
  },
} as const;

/**
 * Derived from the table, so a language added there is accepted by `I18n` without a second list to
 * maintain.
 */
export type Language = keyof typeof locales;
