/** The state of an image task, of each of its pictures, and of a video task. */
export type GenerationTaskStatus = 'pending' | 'running' | 'completed' | 'failed';

export const isActiveStatus = (status: string | undefined): boolean => status === 'pending' || status === 'running';

/** Whose records are listed: the whole team's, for its administrators, or the caller's own. */
export type RecordsScope = 'enterprise' | 'mine';
