/*
 * Gives project role codes their Chinese labels, with 协作成员 as the default.
 */
import { codeTable } from '../../../kit';

export const projectRoles = codeTable({ enterprise_owner: ['团队管理员'], admin: ['应用管理员'], collaborator: ['协作成员'] }, '协作成员');
