/*
 * Turns a contact into form values and back, trimming the name on the way out, and lists the
 * fields with the name as the only required one.
 */
import type { FieldDefinition } from '../kit';
import type { Contact } from './contactApi';

export const toForm = (contact: Omit<Contact, 'id'>) => ({ ...contact });
type ContactForm = ReturnType<typeof toForm>;
export const toPayload = (form: ContactForm) => ({ ...form, name: form.name.trim() });
export const contactFields: FieldDefinition<ContactForm>[] = [
  { key: 'name', label: '姓名', required: '请填写姓名' },
  { key: 'mobile', label: '手机' },
  { key: 'company', label: '公司', wide: true },
  { key: 'met', label: '认识日期', type: 'date' },
];
