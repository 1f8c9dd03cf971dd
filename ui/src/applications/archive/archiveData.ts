import { useRef } from 'react';
import type { BusinessDataQuote, BusinessDataScope } from '../../../../common/api/archive';
import { enterpriseApi } from '../../api';
import { failingWith, uploadImageByCredential, useFileIntake, useRecord, useSave } from '../../kit';

/** The query names of the archive's data; a profile change affects all three. */
export const archiveData = ['archive-subjects', 'archive-profile', 'archive-registry'];

/** The price of updating these scopes. While another choice is being priced, `quote` is still the earlier one. */
export function useQuote(scopes: BusinessDataScope[], subjectId: string) {
  const { value, error, loading, reload } = useRecord('archive-quote', scopes.length > 0 ? [subjectId, ...scopes].join() : undefined, () =>
    enterpriseApi.quoteBusinessDataQuery(scopes, subjectId).catch(failingWith('算力计算失败')),
  );
  const shown = useRef<BusinessDataQuote>(undefined);
  if (!loading) shown.current = value;
  return { quote: shown.current, quoting: loading, error: loading ? undefined : error, reload };
}

/** Uploads the first five chosen screenshots and has them read. */
export function useScreenshotReading(category: string, failure: string, onFields: (fields: Record<string, string>) => void) {
  const recognize = useSave([], (urls: string[]) => enterpriseApi.recognizeEnterpriseProfile(urls), { failure });
  const intake = useFileIntake({
    upload: file => uploadImageByCredential(file, category),
    accept: 'image/*',
    max: 5,
    together: true,
    handOver: true,
    report: 'toast',
    texts: { failed: failure },
    async onStored(urls) {
      const outcome = await recognize.run(urls);
      if (outcome.ok) onFields(outcome.value.fields ?? {});
    },
  });
  return { intake, busy: intake.busy || recognize.busy };
}
