import { type DirectoryDepartment, directoryTable, memberProfileTable } from '../../../common/api/library';
import { createClient } from './client';
import { createPlainClient, plainTransport } from './plainRequest';

export * from '../../../common/api/library';

export const memberProfileApi = createPlainClient(memberProfileTable, {
  listMemberProfileRecords: '加载拓展资料失败：',
  createMemberProfileRecord: '添加拓展信息失败：',
  updateMemberProfileRecord: '保存失败：',
  deleteMemberProfileRecord: '删除失败：',
});

const directory = createClient(directoryTable, plainTransport());

export const { listVelinDirectoryMembers } = directory;

/** Never rejects: a directory that can't be read, or has no departments, counts as disabled. */
export async function fetchVelinDirectory(): Promise<{ enabled: boolean; departments: DirectoryDepartment[] }> {
  try {
    const answer = await directory.getVelinDirectory();
    const departments = answer.departments ?? [];
    return { enabled: answer.enabled !== false && departments.length > 0, departments };
  } catch {
    return { enabled: false, departments: [] };
  }
}

/** The content of a generated video, for saving it elsewhere. Its address may be on any host, so no token is sent. */
export async function fetchVideo(url: string): Promise<Blob> {
  const response = await fetch(url);
  if (!response.ok) throw new Error('视频获取失败');
  return response.blob();
}
