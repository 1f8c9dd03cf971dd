/*
 * Starts all downloads together and reports success once none of them has failed.
 */
import { downloadFile, toast } from '../../kit';

export async function downloadImages(urls: string[]): Promise<void> {
  await Promise.all(urls.map(url => downloadFile(url)));
  toast.success(`已开始下载 ${urls.length} 张图片`);
}
