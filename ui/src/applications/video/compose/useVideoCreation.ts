import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import type { VideoGenerationTemplate } from '../../../api/creation';
import { sentenceOf, toast, useChanges, useRecord, useUnsavedEdits } from '../../../kit';
import type { VideoCatalogue } from '../useVideoLists';
import { useReferenceUploads } from './useReferenceUploads';
import { applyVideoTemplate, type CreationValues, firstValues, resolveOutput, startWithCatalogue } from './videoCreation';

/** What the user has typed and uploaded, without the template and the output settings. */
const enteredIn = ({ prompt, referenceImages, referenceVideoUrl, firstFrameUrl, lastFrameUrl, slotImages }: CreationValues) => ({
  prompt: prompt.trim(),
  referenceImages,
  referenceVideoUrl,
  firstFrameUrl,
  lastFrameUrl,
  slotImages,
});

/** The creation being composed. It belongs to the application, so it outlasts the panel that shows it. */
export function useVideoCreation() {
  const [catalogue, setCatalogue] = useState<VideoCatalogue>({ templates: [], models: [], scenario: {} });
  const [values, setValues] = useState(firstValues);
  const [details, setDetails] = useState<Record<string, VideoGenerationTemplate>>({});
  const [loadingTemplateId, setLoadingTemplateId] = useState<string>();
  const { templateId } = values;
  const entered = enteredIn(values);
  const changes = useChanges(entered);
  useUnsavedEdits(changes.changed, { staysOpen: true });
  const template = details[templateId] ?? catalogue.templates.find(({ id }) => id === templateId);
  const output = resolveOutput(values, template, catalogue.models);
  const uploads = useReferenceUploads(values, setValues, output.model);
  const tags = useRecord('video-template-tags', 'same-style', templateType =>
    enterpriseApi.listVideoGenerationTemplateTags({ templateType }),
  );

  async function fetchDetail(id: string) {
    const { template: detail } = await enterpriseApi.getVideoGenerationTemplate(id);
    setDetails(known => ({ ...known, [id]: detail }));
    return detail;
  }
  // If the detail fails to load, the template's list entry is used.
  useRecord('video-template', templateId && !details[templateId] ? templateId : undefined, fetchDetail);

  const applyTemplate = (chosen: VideoGenerationTemplate) => setValues(known => applyVideoTemplate(known, chosen));

  return {
    catalogue,
    values,
    template,
    output,
    uploads,
    sameStyleTags: tags.value?.tags ?? [],
    loadingTemplateId,
    change: (fields: Partial<CreationValues>) => setValues(known => ({ ...known, ...fields })),
    applyTemplate,
    /** A video or its script is made of the values: they may be discarded without a question. */
    settle: () => changes.settle(entered),

    takeCatalogue(loaded: VideoCatalogue) {
      setCatalogue(loaded);
      setValues(known => startWithCatalogue(known, loaded));
    },

    /** Fetches a template and applies it; one at a time. */
    async loadTemplate(id: string, failure: string) {
      if (loadingTemplateId) return;
      setLoadingTemplateId(id);
      try {
        applyTemplate(await fetchDetail(id));
      } catch (error) {
        toast.error(sentenceOf(error, failure));
      } finally {
        setLoadingTemplateId(undefined);
      }
    },
  };
}
export type VideoCreation = ReturnType<typeof useVideoCreation>;
