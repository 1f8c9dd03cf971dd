/*
 * Pins how a saved download's name is built from the configured and the offered name: a missing
 * extension is borrowed, and overlong names are cut.
 */
import { expect, test } from 'vitest';
import { renamedDownloadFileName } from './fileNames';

/**
 * These 120 characters exceed the limit; cut to 75, they leave room for `.xlsx`, 80 in all.
 */
const longName = '春茶'.repeat(60);

test.each([
  ['8月离职名单', '离职名单.xlsx', '8月离职名单.xlsx'],
  ['8月离职名单.csv', '离职名单.xlsx', '8月离职名单.csv'],
  ['日报 2026.12.27', 'export.xlsx', '日报 2026.12.27.xlsx'],
  ['5.1 假期名单', 'export.xlsx', '5.1 假期名单.xlsx'],
  ['', '5.1 假期前各门店的盘点结果与补货建议明细（含赠品）.xlsx', '5.1 假期前各门店的盘点结果与补货建议明细（含赠品）.xlsx'],
  ['', '5.1 假期前各门店的盘点结果与补货建议明细（含赠品）', '5.1 假期前各门店的盘点结果与补货建议明细（含赠品）'],
  [longName, `${longName}.xlsx`, `${longName.slice(0, 75)}.xlsx`],
  ['', `5.1 ${longName}`, `5.1 ${longName.slice(0, 73)}`],
])('a download configured as “%s” and offered as “%s” is saved as “%s”', (configured, offered, saved) => {
  expect(renamedDownloadFileName(configured, offered)).toBe(saved);
});
