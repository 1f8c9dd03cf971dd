/** A small business card service in memory. */
export interface Contact {
  id: string;
  name: string;
  company: string;
  mobile: string;
  met: string;
}

/**
 * Starts empty and is changed in place by create, which is why list hands out a copy of the array.
 */
const contacts: Contact[] = [];
const read: Omit<Contact, 'id'>[] = [
  { name: '欧阳明月', company: '杭州云溪智能装备制造有限公司', mobile: '13800000001', met: '2025-03-05' },
  { name: '', company: '宁波北仑港务', mobile: '13800000002', met: '' },
  { name: '王小明', company: '上海临港新材料', mobile: '', met: '' },
];
const later = (ms: number) => new Promise(done => setTimeout(done, ms));

export const contactApi = {
  async list() {
    return { contacts: [...contacts], total: contacts.length };
  },
  async readCards({ urls, note }: { urls: string[]; note: string }) {
    await later(600);
    // Words in the note steer the outcome: '失败' makes the reading fail, '没有' finds no contacts.
    if (note.includes('失败')) throw new Error('图片太模糊，无法识别');
    // Gives at least two cards and at most the three prepared ones: one picture yields two, five
    // yield three.
    return { contacts: note.includes('没有') ? [] : read.slice(0, Math.max(2, urls.length)), warnings: ['第 2 张名片的姓名看不清'] };
  },
  async create(contact: Omit<Contact, 'id'>) {
    await later(200);
    // Refuses this one name regardless of what is stored, so a rejected save can be shown.
    if (contact.name === '王小明') throw new Error('“王小明”已经在通讯录里');
    contacts.push({ ...contact, id: String(contacts.length + 1) });
  },
};
