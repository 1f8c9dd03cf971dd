/*
 * Takes an application's marketplace listing from a first query to a submission, keeping no state
 * between calls. Each valid call asks the server again for the application, the categories and,
 * unless the category is refused, the releases, so a decision rests on current data and not on
 * what the model remembers. A query returns these with advice on the next step. A submission
 * passes a row of checks and stops at the first that fails. What the model or the user can settle
 * comes back as an answer with success: false and a status; other problems are thrown.
 */
import { z } from 'zod';
import { listOf, recordOf } from '../../../common/looseValues';
import { mayHaveArrived } from '../../lostConnection';
import { inspectMarketplaceMedia, missingMaterials, savedMaterials } from './codeMarketplacePreflight';
import { codeTool, lenient, need, serverSettings, unchecked } from './codeTool';
import { unconfirmed } from './lostAnswers';
import * as guidance from './marketplaceGuidance';

const failure = '应用市场操作失败';

/** The categories that administrators have enabled, by key and name. */
function enabledCategories(categories: unknown) {
  const all = listOf(categories).map(category => recordOf(category));
  // A category without a status counts as enabled, one with another status than "enabled" is
  // dropped, and so is one that lacks a key or a name. The other fields are removed, so the model
  // sees just what it may offer and send back.
  return all.filter(({ key, name, status }) => key && name && (!status || status === 'enabled')).map(({ key, name }) => ({ key, name }));
}

/** Prepares a marketplace listing step by step; only complete materials that the user has confirmed are submitted. */
export const marketplaceTool = codeTool({
  name: 'manage_marketplace_version',
  description: guidance.toolDescription,
  input: {
    action: lenient(z.enum(['query', 'submit']), given => given as 'query'),
    sourceReleaseId: unchecked(z.string()).describe('要上架的正式发布版本'),
    displayVersion: unchecked(z.string()),
    categoryKey: unchecked(z.string()).describe('查询结果中分类的 key'),
    description: unchecked(z.string()),
    introduction: unchecked(z.string()),
    iconUrl: unchecked(z.string()),
    imageDecision: unchecked(z.enum(['keep', 'replace'])).describe('用户对已有介绍图的选择'),
    introductionImages: unchecked(z.array(z.looseObject({ url: z.string(), caption: z.string().optional() })).max(6)).describe(
      '按展示顺序排列，第 1 张是应用广场封面',
    ),
    mediaDecision: unchecked(z.enum(['skip'])).describe('用户选择不生成介绍页'),
    materialsConfirmed: unchecked(z.boolean()).describe('用户已确认最终材料'),
  },
  others: 'kept',
  enabled: { by: settings => settings.publishProjectEnabled, refusal: '当前会话未开启应用市场发布能力' },

  async run(input, { settings, askServer }) {
    need(settings, serverSettings, '当前应用的市场发布能力未完成配置');
    const { action, categoryKey, imageDecision, mediaDecision, materialsConfirmed } = input;
    // The fallback for this field in the input hands the model's value through with a cast, so an
    // unknown action such as "withdraw" can get here despite its type.
    if (action !== 'query' && action !== 'submit') throw new Error('请选择查询或提交审核');

    // Needed for a submission too: it shows whether the chosen category is still enabled and which
    // images are already saved.
    const found = await askServer('marketplace', { body: { action: 'query' }, limitMs: 60_000, failure });
    const categories = enabledCategories(found.categories);
    // A missing key passes this check. If the list is empty, whatever key is given gets refused.
    if (action === 'submit' && categoryKey && !categories.some(({ key }) => key === categoryKey))
      return { success: false, status: 'invalid_category', categories, message: guidance.invalidCategory };
    const { releases } = await askServer('releases', {
      query: { limit: '50', includeErrors: 'false' },
      limitMs: 15_000,
      failure: '查询发布历史失败',
    });
    const media = await inspectMarketplaceMedia(found.application, releases);
    const { introductionImages: saved, introductionUrl } = media;
    // The filtered categories come after the spread of found and replace the server's list, which
    // may contain disabled ones.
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

    // experienceUrl isn't among the declared inputs, hence the cast. It is taken out here so that
    // the model can't set the page: it may be empty or repeat the detected address, and is not
    // passed on in either case.
    const { experienceUrl, ...submitted } = input as Record<string, unknown>;
    if (experienceUrl && experienceUrl !== introductionUrl) throw new Error('介绍页由当前应用正式版本自动关联，不允许指定其他链接');
    const given = Array.isArray(input.introductionImages) ? input.introductionImages : undefined;
    // Saved images require an explicit decision even if new ones were sent, so that they aren't
    // replaced unnoticed. Without saved images, imageDecision has no effect.
    if (saved.length && imageDecision !== 'keep' && imageDecision !== 'replace')
      return { success: false, status: 'needs_user_input', existingImages: saved, message: guidance.keepOrReplace };
    if (saved.length && imageDecision === 'replace' && !given?.length)
      return { success: false, status: 'needs_images', message: guidance.needsNewImages };
    // "keep" wins over images in the input: saved [old] and given [1, 2] result in [old]. For
    // "replace", the check above has made sure that given isn't empty. With nothing saved, the
    // given images are used, or else the empty saved list, which the next check refuses.
    const introductionImages = saved.length && imageDecision === 'keep' ? saved : (given ?? saved);
    if (!introductionImages.length || (!introductionUrl && mediaDecision !== 'skip'))
      return {
        success: false,
        status: 'needs_user_input',
        missing: missingMaterials(introductionUrl, introductionImages),
        mediaRequirements: found.mediaRequirements,
        message: guidance.incompleteMaterials,
      };
    // The last gate before the submission. It compares strictly with true, so a truthy value such
    // as the text "true" doesn't count as the user's consent.
    if (materialsConfirmed !== true) {
      const application = recordOf(found.application);
      // The first address that isn't empty is shown to the user: the one in the input, then the
      // one in the saved materials, then the application's own.
      const iconUrl = input.iconUrl || savedMaterials(application).iconUrl || application.iconUrl || '';
      return {
        success: false,
        status: 'needs_material_confirmation',
        materials: { iconUrl, introductionImages, experienceUrl: introductionUrl },
        message: guidance.confirmMaterials,
      };
    }
    try {
      // The chosen images stand after the spread, so they override those in the input; with
      // "keep", the two can differ.
      return await askServer('marketplace', { body: { ...submitted, introductionImages }, limitMs: 180_000, failure });
    } catch (error) {
      // If the request may have reached the server, the model is told to query the status first,
      // since a blind retry could submit the version twice. Other errors keep their own message.
      throw mayHaveArrived(error) ? new Error(unconfirmed.marketplace) : error;
    }
  },
});
