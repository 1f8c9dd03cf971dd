/*
 * Provides the example image and video tasks that a team's history starts with. Shared settings
 * are spread first, then author, id and age, then whatever is special to the task. Completed tasks
 * pass through the same drawing functions as generated ones, so their result URLs point to stored
 * files, while failed tasks carry only an error message.
 */
import { company } from '../../company';
import type { ServerKit } from '../../kit';
import { drawImages, drawVideoResult, type StoredImageTask, type StoredVideoTask } from './results';

/**
 * The record id derives from the task id, so each example forms a record of its own. Ages are
 * relative to the moment of seeding: 3 hours means 10,800,000 ms before now.
 */
function madeBy(kit: ServerKit, name: string, id: string, hoursAgo: number) {
  const userId = company(kit).accounts.find(account => account.displayName === name)?.id ?? '';
  return { id, recordId: `record-${id}`, userId, createdAt: new Date(Date.now() - hoursAgo * 3_600_000).toISOString() };
}

export function seedImageTasks(kit: ServerKit): StoredImageTask[] {
  const usual = { status: 'completed', modelId: 'image-standard', resolution: '1K', size: '800x800', imageCount: 2 } as const;
  const product = { ...usual, templateId: 'product', templateName: '商品主图' };
  // Later fields win over the spread ones, so a poster is a single tall picture instead of two
  // square ones.
  const festival = { ...usual, templateId: 'festival', templateName: '节日海报', size: '675x1200', imageCount: 1 };
  const tasks: StoredImageTask[] = [
    { ...product, ...madeBy(kit, '林晓', 'image-4', 3), userPrompt: '明前龙井礼盒，白色背景' },
    { ...festival, ...madeBy(kit, '叶知秋', 'image-3', 26), userPrompt: '双罐茶礼第二件半价' },
    { ...product, ...madeBy(kit, '陈思雨', 'image-2', 50), userPrompt: '白桃冷泡茶，清爽的浅色背景' },
    { ...festival, ...madeBy(kit, '林晓', 'image-1', 75), userPrompt: '西湖店周年庆', status: 'failed', errorMessage: '生成超时，请重试' },
  ];
  return tasks.map(task => (task.status === 'completed' ? { ...task, resultImages: drawImages(kit, task) } : task));
}

export function seedVideoTasks(kit: ServerKit): StoredVideoTask[] {
  const usual = { status: 'completed', modelId: 'video-standard', resolution: '720P', aspectRatio: '9:16', durationSeconds: 5 } as const;
  const product = { ...usual, templateId: 'showcase', templateName: '商品展示' };
  const tasks: StoredVideoTask[] = [
    { ...product, ...madeBy(kit, '林晓', 'video-3', 5), prompt: '龙井茶叶在玻璃杯中缓缓舒展，清晨的侧光' },
    { ...usual, ...madeBy(kit, '陈思雨', 'video-2', 28), prompt: '航拍云雾中的茶园，镜头缓慢推进', aspectRatio: '16:9' },
    { ...product, ...madeBy(kit, '林晓', 'video-1', 52), prompt: '双罐礼盒开箱', status: 'failed', errorMessage: '生成超时，请重试' },
  ];
  // Drawing needs the complete task, since caption, ratio, duration and record id all shape the
  // video and its cover.
  return tasks.map(task => (task.status === 'completed' ? { ...task, ...drawVideoResult(kit, task) } : task));
}
