export function maskPhone(value: string | number | null | undefined): string {
  const phone = String(value ?? '');
  return phone.length < 7 ? phone : `${phone.slice(0, 3)}****${phone.slice(-4)}`;
}

/** A department's name without its leading 【tag】; a name that is only a tag stays as it is. */
export function stripDepartmentTag(name: string | null | undefined): string {
  const given = name ?? '';
  return given.replace(/^【[^】]*】\s*/, '').trim() || given;
}

export function formatSyncTime(time: string | number | null | undefined): string {
  return time ? new Date(time).toLocaleString('zh-CN', { dateStyle: 'medium', timeStyle: 'short' }) : '尚未同步';
}

export function syncStatusLabel({ status, lastSyncAt }: { status?: string; lastSyncAt?: string | null }) {
  if (status === 'error') return { label: '同步异常', color: 'error' } as const;
  return lastSyncAt ? ({ label: '连接正常', color: 'success' } as const) : ({ label: '尚未同步', color: 'default' } as const);
}
