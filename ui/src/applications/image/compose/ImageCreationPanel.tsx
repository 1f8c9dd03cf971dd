/*
 * Collects a template, a prompt, settings, reference pictures and supporting records, and sends
 * them as one image request. Templates and model options load together before anything is shown.
 * The chosen template and those options form the catalogue from which settings, price and
 * transparency follow. On success the caller gets the task id; on failure the input stays, so that
 * the user can send it again.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type ImageGenerationRequest, imageGenerationApi, isCreditShortageError } from '../../../api/creation';
import { LoadingBlock, toast, useRecord, useSave, useUnsavedEdits } from '../../../kit';
import { CreationSection, CreationWorkspace, GenerateButton, PromptBox, TemplateCard, TitleRow } from '../../../shared/media/creation';
import { ImageSettingChips } from '../settings/ImageSettingChips';
import { fitCreationChoices, isPhotoPosterTemplate, modelIdsOf, offeredSettings, pricePerImage } from '../settings/imageSettings';
import { useImageChoices } from '../settings/useImageChoices';
import { ReferenceImages, useReferenceImages } from './ReferenceImages';
import { SupportingMaterial } from './SupportingMaterial';

/**
 * An empty id means that nothing is chosen; on submitting it becomes undefined.
 */
const firstChoices = { sizeId: '', count: 1, modelId: '', resolutionId: '' };

/**
 * The options are asked for by the models of the remaining templates, so the second request has to
 * wait for the first.
 */
async function loadTemplatesAndOptions() {
  const { templates: available = [] } = await enterpriseApi.listAvailableTemplates();
  const templates = available.filter(template => !isPhotoPosterTemplate(template));
  return { templates, options: await imageGenerationApi.loadGenerationOptions(modelIdsOf(templates)) };
}

interface Props {
  onGenerated(taskId: string): void;
  /** The pictures may be in the making although the request failed. */
  onFailed(): void;
}

export function ImageCreationPanel({ onGenerated, onFailed }: Props) {
  const loaded = useRecord('image-templates', 'available', loadTemplatesAndOptions, { failureText: '加载失败' });
  // Until the load has succeeded there are no templates and no options, and the code below must
  // cope with both.
  const { templates = [], options } = loaded.value ?? {};
  const [templateId, setTemplateId] = useState('');
  // An empty or unknown id falls back to the first template. With no templates this is undefined,
  // and the panel offers free creation.
  const template = templates.find(({ id }) => id === templateId) ?? templates.at(0);
  const catalogue = { template, options };
  const [choices, setChoices] = useImageChoices(catalogue, firstChoices, fitCreationChoices);
  const [prompt, setPrompt] = useState('');
  const [support, setSupport] = useState({ smartMatching: false, recordIds: [] as string[] });
  const references = useReferenceImages();
  // Spaces alone do not count as an edit, just as they do not count as a prompt on submitting.
  useUnsavedEdits(prompt.trim() !== '' || references.urls.length > 0, { staysOpen: true });
  // With `report: 'caller'` the error is left to `submitImageCreation`, which words a shortage of
  // credits itself.
  const create = useSave(
    [],
    (request: ImageGenerationRequest, { requestKey }) => imageGenerationApi.createImageGenerationTask(request, requestKey),
    { failure: '生成失败', report: 'caller' },
  );

  function selectTemplate(id: string) {
    // Compares with the template in effect, because `templateId` is still empty while the first
    // one is preselected. Clicking the selected card must not reset the references; another
    // template drops them but keeps the prompt.
    if (id === template?.id) return;
    references.reset();
    setTemplateId(id);
  }

  async function submitImageCreation() {
    // Comes before the check for empty input: a picture still on its way would otherwise be
    // reported as missing or left out of the request.
    if (references.uploading) return toast.info('参考图还在上传，请稍候再生成');
    // The template's own reference pictures do not count here; the user has to add something.
    if (!prompt.trim() && references.urls.length === 0) return toast.error('请填写文案或添加参考图');
    const { model } = offeredSettings(catalogue, choices.modelId);
    // The template's pictures come first and duplicates are dropped: `[a, b]` and `[b, c]` give
    // `[a, b, c]`. Transparency is requested if the template wants it and the model can do it, and
    // is otherwise undefined rather than false.
    const outcome = await create.run({
      templateId: template?.id,
      size: choices.sizeId || undefined,
      count: choices.count,
      userPrompt: prompt.trim(),
      referenceImages: [...new Set([...(template?.referenceImages ?? []), ...references.urls])],
      modelId: choices.modelId || undefined,
      resolution: choices.resolutionId || undefined,
      transparent: (template?.transparentDefault && model?.supportsTransparent) || undefined,
      smartRetrievalEnabled: support.smartMatching,
      includeMemberProfile: support.recordIds.length > 0,
      memberProfileRecordIds: support.recordIds,
    });
    if (outcome.ok) return onGenerated(outcome.value.task.id);
    toast.error(isCreditShortageError(outcome.cause) ? '算力不足，请充值' : outcome.error);
    // Called for a shortage of credits as well, where reloading the records does no harm.
    onFailed();
  }

  // Has to stay below the hooks, which React requires to run in the same order on every render.
  if (loaded.loading) return <LoadingBlock height="calc(100vh - 250px)" />;
  // Four pictures at 8 each are shown as 32. A cost of 0 makes the `cost` property below false, so
  // no estimate is given.
  const cost = choices.count * pricePerImage(catalogue, choices);
  const promptLabel = template?.promptLabel || '创作文案';
  return (
    <CreationWorkspace
      templatesLabel="场景模板"
      templatesWidth={280}
      templates={
        <>
          <TitleRow title="场景模板" hint={`${templates.length} 个`} />
          {templates.map(({ id, name, description, iconUrl }) => (
            <TemplateCard
              key={id}
              selected={id === template?.id}
              title={name}
              description={description || '使用预设规则，快速生成素材'}
              imageUrl={iconUrl}
              onClick={() => selectTemplate(id)}
            />
          ))}
        </>
      }
      footer={
        <GenerateButton
          label="开始生成"
          cost={cost > 0 && `预计消耗 ${cost} 算力`}
          busyLabel={create.busy && '提交中…'}
          onClick={submitImageCreation}
        />
      }
      onPaste={references.paste}
    >
      <TitleRow title={template?.name || '自由创作'} hint={template?.description || '描述你想做的营销图片，AI 会根据你的想法开始创作。'} />
      <CreationSection title={promptLabel}>
        <PromptBox
          label={promptLabel}
          placeholder={template?.promptPlaceholder || '描述你想要的画面，例如：白色背景，居中摆放的商品主图'}
          value={prompt}
          onChange={setPrompt}
        >
          <ImageSettingChips onlyWithChoice catalogue={catalogue} choices={choices} onChange={setChoices} />
        </PromptBox>
      </CreationSection>
      <ReferenceImages template={template} references={references} />
      <SupportingMaterial value={support} onChange={setSupport} />
    </CreationWorkspace>
  );
}
