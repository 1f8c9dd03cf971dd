/*
 * Turns a stored licence into a watermarked copy and hands that copy out later under its own id.
 * The first handler finds the licence in the subject's registry, stamps it with the reason and the
 * last valid day, stores the result as a new file and records its URL and day for the team. The
 * second handler looks that record up, compares its day with today and serves the stamped file.
 */
import { archiveFiles, type LicenseDownloadRequest, registryTable } from '../../../../common/api/archive';
import { beijingDay } from '../../beijingDay';
import { Refusal, type ServerKit } from '../../kit';
import { readStored, serveStored, storeFile } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { registryOf } from './registry';
import { archiveReader, archiveSubjects } from './subjects';
import { stampImage, stampPdf } from './watermark';

interface Download {
  id: string;
  url: string;
  lastDay: string;
}

const dayIn = (days: number) => beijingDay(Date.now() + days * 86_400_000);

/** Licences are downloaded only as copies watermarked with their purpose and expiry. */
export function serveLicenseDownloads(kit: ServerKit): void {
  const reader = archiveReader(kit);
  const downloads = teamRecords<Download>(kit, 'license-downloads', '下载记录');

  kit.serve(registryTable, {
    async createEnterpriseLicenseDownload(call) {
      const { team } = reader(call);
      const subject = archiveSubjects(kit).find(team, call.filters.subjectId ?? '');
      const license = registryOf(kit, team, subject).licenses.find(entry => entry.id === call.params.id);
      if (!license) throw new Refusal(404, '证照不存在或已被删除', 'NOT_FOUND');
      const reason = call.body?.reason?.trim();
      if (!reason) throw new Refusal(400, '请填写使用原因', 'FIELD_REQUIRED');
      const lastDay = lastDayOf(call.body);
      const mark = `仅用于${reason}，有效期至 ${lastDay}`;
      const { type, content } = readStored(kit, license.imageUrl);
      const isPdf = type === 'application/pdf';
      const stamped = isPdf ? stampPdf(content, mark) : await stampImage(content, mark);
      const { url, name } = storeFile(kit, `${license.name}-水印.${isPdf ? 'pdf' : 'png'}`, stamped);
      return { downloadId: downloads.add(team, { url, lastDay }).id, fileName: name };
    },
  });
  kit.serve(archiveFiles, {
    licenseFile(call) {
      const { url, lastDay } = downloads.find(reader(call).team, call.params.id);
      // The last day itself still counts: a copy valid until today is served, and one that ended
      // yesterday is refused.
      if (lastDay < dayIn(0)) throw new Refusal(410, '该下载已过有效期', 'DOWNLOAD_EXPIRED');
      return serveStored(readStored(kit, url));
    },
  });
}

function lastDayOf({ expiresOn, expiresInDays = 0 }: LicenseDownloadRequest): string {
  // An explicit date wins over a number of days, and of those only 1, 3 and 7 are accepted; 5
  // without a date ends in the refusal below.
  const lastDay = expiresOn ?? ([1, 3, 7].includes(expiresInDays) ? dayIn(expiresInDays) : '');
  // The shape is tested first because the two comparisons order days as text, which works only for
  // YYYY-MM-DD. Today and the day 365 days ahead are both allowed.
  if (!/^\d{4}-\d\d-\d\d$/.test(lastDay) || lastDay < dayIn(0) || lastDay > dayIn(365))
    throw new Refusal(400, '请选择有效日期', 'INVALID_DATE');
  return lastDay;
}
