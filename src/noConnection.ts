/** What the user reads when a server couldn't be reached. */
export const noConnection = '网络连接失败，请检查网络后重试';
