/*
 * Reads company profile fields from uploaded screenshots through a model and returns them without
 * storing anything. The model's answer passes through profileFieldsOf, so only known profile
 * fields come back.
 */
import { archiveProfileLabels, subjectsTable } from '../../../../common/api/archive';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { askModel, readModelJson } from '../../model';
import { readStored } from '../../storage';
import { profileFieldsOf } from './subjects';

/**
 * The field list comes from the same label table that profileFieldsOf filters by, so a field added
 * there is both asked for and kept.
 */
const task = `从企业工商信息的截图中读取资料。只回答一个 JSON 对象，值都是文本，读不到的字段不要写，日期写成 2025-03-05。字段：${JSON.stringify(archiveProfileLabels)}`;

export function serveRecognition(kit: ServerKit): void {
  kit.serve(subjectsTable, {
    async recognizeEnterpriseProfile(call) {
      company(kit).manager(call);
      // Images after the fifth are ignored, not refused.
      const images = (call.body?.imageUrls ?? []).slice(0, 5).map(url => readStored(kit, url));
      if (images.length === 0) throw new Refusal(400, '请先上传截图', 'NO_FILE');
      const read = await askModel<object>(
        {
          task,
          text: '请读取这些截图。',
          images: images.map(({ type, content }) => `data:${type};base64,${content.toString('base64')}`),
          read: readModelJson,
          rules: () => readFileNames(images.map(image => image.name).join(' ')),
        },
        call.signal,
      );
      // Null values are dropped by profileFieldsOf and blank ones by this filter.
      return { fields: Object.fromEntries(Object.entries(profileFieldsOf(read)).filter(([, text]) => text)) };
    },
  });
}

/** Without a model, only an image's file name is read. */
function readFileNames(names: string): object {
  // The first match across all the joined names wins: '测试茶厂-1.png' gives 测试茶厂.
  const name = /[\p{Script=Han}（）]+(?:公司|企业|合作社|工作室|茶厂)/u.exec(names)?.[0];
  const unifiedSocialCreditCode = /[0-9A-Za-z]{18}/.exec(names)?.[0];
  if (!name && !unifiedSocialCreditCode)
    throw new Refusal(422, '开发服务器未配置模型，只能从文件名中读取企业名称和信用代码', 'NOTHING_RECOGNIZED');
  return { name: name ?? null, unifiedSocialCreditCode: unifiedSocialCreditCode ?? null };
}
