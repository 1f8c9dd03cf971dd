/*
 * Stores uploaded asset photos and suggests asset fields from a stored photo. The upload returns a
 * fileUrl, which the recognition call takes to read the file back. askModel gets both a prompt
 * with the image and a rule-based reader, readByName, that works from the file name. The
 * suggestion goes back to the caller and isn't saved as an asset here.
 */
import { type AssetRecognitionResult, assetsTable } from '../../../../common/api/assets';
import { Refusal, type ServerKit } from '../../kit';
import { askModel, readModelJson } from '../../model';
import { readStored, storeFile } from '../../storage';

import type { AssetStore } from './store';

/** Photos of assets, and what the AI reads in them. */
export function servePhotos(kit: ServerKit, { access, categories }: AssetStore) {
  kit.serve(assetsTable, {
    async uploadAssetPhoto(call) {
      access.enter(call, 'intake', 'ledger');
      const file = call.form?.get('file');
      if (!(file instanceof File) || !file.type.startsWith('image/')) throw new Refusal(400, '仅支持图片上传', 'NOT_AN_IMAGE');
      if (file.size > 20 * 1024 * 1024) throw new Refusal(413, '图片不能超过 20MB', 'FILE_TOO_LARGE');
      const { url, name } = storeFile(kit, file.name, Buffer.from(await file.arrayBuffer()), file.type);
      return { fileUrl: url, fileName: name };
    },
    recognizeAssetPhoto(call) {
      const { team } = access.enter(call, 'intake');
      const file = readStored(kit, call.body.fileUrl);
      // A string returned to flatMap is kept whole and an empty array drops out, which leaves the
      // names of the fixed categories.
      const known = categories.all(team).flatMap(category => (category.assetType === 'fixed' ? category.name : []));
      return askModel<AssetRecognitionResult>(
        {
          task: `照片里是一件固定资产。读出 name（品牌和型号）、code（标签上的资产编码）、assetCategory（从这些里选：${known.join('、')}）、remark。没有的留空。只回答一个 JSON 对象。`,
          text: file.name,
          images: [`data:${file.type};base64,${file.content.toString('base64')}`],
          read: readModelJson,
          rules: () => readByName(file.name, known),
        },
        call.signal,
      );
    },
  });
}

/**
 * The first matching pattern wins, so the order counts: 咖啡桌 matches 桌 and gives 办公家具, although 咖啡
 * stands in a later row.
 */
const hints: [RegExp, string][] = [
  [/电脑|macbook|thinkpad|笔记本|显示器|打印|手机|ipad|相机/i, '电子设备'],
  [/桌|椅|柜|沙发/, '办公家具'],
  [/茶|咖啡|冰箱|制冰|封口/, '门店设备'],
  [/车/, '车辆'],
];

/** Without a model, only the photo's file name is read. */
function readByName(fileName: string, categories: string[]): AssetRecognitionResult {
  const name = fileName
    .replace(/\.\w+$/, '')
    .replace(/[_-]+/g, ' ')
    .trim();
  // MacBook_Pro-14.jpg has become "MacBook Pro 14" here and passes. IMG_2043.jpg has become "IMG
  // 2043", which says nothing about the asset, and is refused.
  if (!name || /^(img|dsc|photo|image|screenshot|微信图片|截图)?[\s\d()]*$/i.test(name))
    throw new Refusal(422, '未能识别照片中的资产', 'NOT_RECOGNIZED');
  const guess = hints.find(([pattern]) => pattern.test(name))?.[1];
  // The guess is dropped unless it is among the team's own fixed categories.
  return { name, ...(guess && categories.includes(guess) && { assetCategory: guess }) };
}
