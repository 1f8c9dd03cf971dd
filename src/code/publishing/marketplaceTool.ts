/*
 * Lets a task's assistant look up an application's marketplace state and submit a listing. A
 * submission also starts with a fresh query, so its checks rest on the server's present data and
 * not on what an earlier call returned. The checks run in a fixed order, and most of them answer
 * with a status and guidance instead of throwing, so the assistant can ask the user and call
 * again. The listing is sent only after the last check has passed.
 */
import { listOf, recordOf } from '../../../common/looseValues';
import { mayHaveArrived } from '../../noConnection';
import { type CodeTool, need, serverSettings } from '../interactionServer/tool';
import { inspectMarketplaceMedia, missingMaterials, savedMaterials } from './codeMarketplacePreflight';
import * as guidance from './marketplaceGuidance';

const failure = '应用市场操作失败';

/** The categories that administrators have enabled, by key and name. */
function enabledCategories(categories: unknown) {
  // A category without a status counts as enabled, while one without a key or name is dropped. For
  // example, { key: 'a', name: 'A' } stays, and the same entry with status 'disabled' goes.
  const all = listOf(categories).map(category => recordOf(category));
  return all.filter(({ key, name, status }) => key && name && (!status || status === 'enabled')).map(({ key, name }) => ({ key, name }));
}

/** Prepares a marketplace listing step by step; only complete materials that the user has confirmed are submitted. */
export const marketplaceTool: CodeTool = {
  name: 'manage_marketplace_version',
  description: guidance.toolDescription,
  properties: {
    action: { type: 'string', enum: ['query', 'submit'] },
    sourceReleaseId: { type: 'string', description: '要上架的正式发布版本' },
    displayVersion: { type: 'string' },
    categoryKey: { type: 'string', description: '查询结果中分类的 key' },
    description: { type: 'string' },
    introduction: { type: 'string' },
    iconUrl: { type: 'string' },
    imageDecision: { type: 'string', enum: ['keep', 'replace'], description: '用户对已有介绍图的选择' },
    introductionImages: {
      type: 'array',
      maxItems: 6,
      description: '按展示顺序排列，第 1 张是应用广场封面',
      items: { type: 'object', properties: { url: { type: 'string' }, caption: { type: 'string' } }, required: ['url'] },
    },
    mediaDecision: { type: 'string', enum: ['skip'], description: '用户选择不生成介绍页' },
    materialsConfirmed: { type: 'boolean', description: '用户已确认最终材料' },
  },
  required: ['action'],
  enabled: { by: settings => settings.publishProjectEnabled, refusal: '当前会话未开启应用市场发布能力' },

  async run(input, { settings, askServer }) {
    need(settings, serverSettings, '当前应用的市场发布能力未完成配置');
    const { action, categoryKey, imageDecision, mediaDecision, materialsConfirmed } = input;
    if (action !== 'query' && action !== 'submit') throw new Error('请选择查询或提交审核');

    const found = await askServer('marketplace', { body: { action: 'query' }, limitMs: 60_000, failure });
    const categories = enabledCategories(found.categories);
    // The valid categories are returned with the refusal, so the assistant can choose again
    // without another query. A missing categoryKey passes here.
    if (action === 'submit' && categoryKey && !categories.some(({ key }) => key === categoryKey))
      return { success: false, status: 'invalid_category', categories, message: guidance.invalidCategory };
    const { releases } = await askServer('releases', {
      query: { limit: '50', includeErrors: 'false' },
      limitMs: 15_000,
      failure: '查询发布历史失败',
    });
    const media = await inspectMarketplaceMedia(found.application, releases);
    const { introductionImages: saved, introductionUrl } = media;
    // A query ends here; everything below applies to submissions only.
    if (action === 'query')
      return {
        ...found,
        categories,
        categorySelection: {
          source: 'admin_enabled_marketplace_categories',
          options: categories,
          guidance: guidance.categoryGuidance,
        },
        media,
        materialPreparation: {
          nextAction: saved.length ? 'ask_keep_or_replace' : 'choose_core_materials',
          imageGeneration: guidance.imageGeneration,
          imageOrder: guidance.imageOrder,
          message: saved.length ? guidance.preparation.withImages : guidance.preparation.withoutImages,
        },
      };

    // The link is taken out of what is submitted. It is tolerated only when it repeats the one
    // found for the application, as an assistant may echo the query's result.
    const { experienceUrl, ...submitted } = input;
    if (experienceUrl && experienceUrl !== introductionUrl) throw new Error('介绍页由当前应用正式版本自动关联，不允许指定其他链接');
    // Anything but an array counts as not given, so the saved images can step in below.
    const given = Array.isArray(input.introductionImages) ? input.introductionImages : undefined;
    // Saved images require an explicit choice, even if the call brings new ones.
    if (saved.length && imageDecision !== 'keep' && imageDecision !== 'replace')
      return { success: false, status: 'needs_user_input', existingImages: saved, message: guidance.keepOrReplace };
    if (saved.length && imageDecision === 'replace' && !given?.length)
      return { success: false, status: 'needs_images', message: guidance.needsNewImages };
    // With three saved and two given images, 'keep' sends the three and 'replace' the two. Without
    // saved ones the given images are used, and an empty result is stopped by the next check.
    const introductionImages = saved.length && imageDecision === 'keep' ? saved : (given ?? saved);
    // The user may do without an introduction page by choosing 'skip', but there is no such way
    // around the images.
    if (!introductionImages.length || (!introductionUrl && mediaDecision !== 'skip'))
      return {
        success: false,
        status: 'needs_user_input',
        missing: missingMaterials(introductionUrl, introductionImages),
        mediaRequirements: found.mediaRequirements,
        message: guidance.incompleteMaterials,
      };
    // Only the boolean true confirms; the string 'true' doesn't. The answer lists the materials to
    // show the user. Nothing is remembered between calls, so the confirming call has to bring its
    // whole input again.
    if (materialsConfirmed !== true) {
      const application = recordOf(found.application);
      const iconUrl = input.iconUrl || savedMaterials(application).iconUrl || application.iconUrl || '';
      return {
        success: false,
        status: 'needs_material_confirmation',
        materials: { iconUrl, introductionImages, experienceUrl: introductionUrl },
        message: guidance.confirmMaterials,
      };
    }
    try {
      // The images chosen above replace those of the input, which matters for 'keep'.
      return await askServer('marketplace', { body: { ...submitted, introductionImages }, limitMs: 180_000, failure });
    } catch (error) {
      // If the request may have reached the server, the listing may already be submitted, so the
      // assistant is told that the outcome is unknown instead of getting a plain failure. Other
      // errors pass unchanged.
      throw mayHaveArrived(error) ? new Error(guidance.unknownOutcome) : error;
    }
  },
};
