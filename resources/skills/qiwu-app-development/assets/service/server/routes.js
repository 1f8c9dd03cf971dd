import { randomUUID } from 'node:crypto';

// 示例数据在内存里，重启后消失。换成真正的存储后删除这段说明。
const notes = [];

/** “方法 路径”对应的处理函数；返回值会成为 JSON。抛出带 status 的错误可以指定状态码和说明。 */
export const routes = {
  'GET /api/notes': () => ({ notes }),

  'POST /api/notes': ({ body }) => {
    const text = String(body.text ?? '').trim();
    if (!text || text.length > 200) throw Object.assign(new Error('内容需要 1 到 200 个字'), { status: 400 });
    const note = { id: randomUUID(), text, createdAt: new Date().toISOString() };
    notes.unshift(note);
    return { note };
  },
};
