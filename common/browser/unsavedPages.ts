/** What the user reads before web pages with unsaved texts are left, or the application is. */
export const mayLose = (titles: string[], act: '离开' | '退出' = '离开') =>
  `${titles.map(title => `“${title}”`).join('、')}上填写的内容可能还没有保存，${act}后会丢失。`;
