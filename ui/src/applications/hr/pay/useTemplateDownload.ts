/*
 * Downloads a formula's payroll template and saves it under the formula's name; a caller that
 * passes no text gives useSave no success message.
 */
import type { HrPayrollFormula } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { saveContentAsFile, useSave } from '../../../kit';

export const useTemplateDownload = (success?: string) =>
  useSave(
    [],
    async ({ id, name }: HrPayrollFormula) =>
      saveContentAsFile(await enterpriseApi.downloadHrPayrollFormulaTemplate(id), `${name}-薪资模板.xlsx`),
    {
      success,
      failure: '模板下载失败',
    },
  );
