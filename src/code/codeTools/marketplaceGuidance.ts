// Instructions for the model while it prepares a marketplace listing with the user.

const imageChoices = '“全部介绍图用 AI 生成（推荐）”和“直接使用真实截图”';
/**
 * Three of the texts below embed this fragment mid-sentence, so it ends without punctuation. It
 * has to stay above them, because their templates are evaluated while the module loads.
 */
const recommendation = '默认推荐以真实截图为基础、用统一风格 AI 生成封面和全部核心功能图，而不是只生成封面';

/**
 * The two image choices are spelled out here instead of coming from imageChoices, so a change of
 * wording has to be made in both places.
 */
export const toolDescription = `查询应用市场的分类、审核状态和已有材料（action=query），或提交当前应用的新版本审核（action=submit）。仅管理市场上架，不申请浏览器公开访问。需要新的介绍图时，让用户选择：全部介绍图用 AI 生成（推荐）、直接使用真实截图；不默认仅第一张封面生成。生成前先列明张数、每张用途及生图消耗。没有介绍页时单独询问是否生成。`;

export const categoryGuidance =
  '向用户询问或推荐分类时，只使用本次返回的分类的原始 name，提交时使用对应的 key。不得根据应用功能自创分类、改写分类名称或混入模板分类，也不得声称列表以外的分类存在。旧版本的分类不能证明现在仍可选择。没有完全匹配的分类时，从返回的分类中选择；列表为空或查询失败时，说明当前无法选择，不要猜测。用户没有要求修改且原分类仍然有效时，沿用原分类，不再询问。';

export const imageGeneration = {
  recommendedScope: 'all_new_or_replaced_images',
  includeCoverAndFeatureImages: true,
  confirmationGuidance: `先列明计划的张数、每张用途及生图消耗，再询问用户。${recommendation}，默认 1K。提供两个选项：${imageChoices}；用户也可以只生成封面或其中几张。整组图片授权一次后不再重复询问。保留的旧图不重新生成，也不为凑满 6 张而增加图片。`,
};

/**
 * coverIndex counts from 0 while the Chinese text counts from 1; both mean the first image. The
 * tool passes the array on without sorting it, so its order decides the cover.
 */
export const imageOrder = {
  coverIndex: 0,
  displayOrder: 'submission_array',
  guidance:
    '第 1 张是应用广场封面。新材料把综合介绍图放在第 1 张，其余按核心功能的顺序排列。提交前按顺序编号展示全部图片，标明第 1 张为封面，并确认顺序与 introductionImages 一致。保留的旧材料保持原顺序，不需要重新生成。',
};

export const preparation = {
  withImages:
    '先展示已有介绍图，询问用户保留还是替换；用户已经明确选择时不再询问。保留时直接复用，不准备模拟数据、不截图、不生成图片。部分替换时只更新用户选择的图片。',
  withoutImages: '只准备展示产品核心能力所需的图片：1 张合格的图片即可提交，6 张是上限而不是目标。不要逐页截图，先查看已有的截图缓存。',
};

export const invalidCategory =
  '所选分类不在后台当前启用的应用市场分类中，请从返回的分类重新选择；不得自行创建分类或将名称当作 key。尚未提交审核。';

export const keepOrReplace =
  '该应用已有介绍图。除非用户已经选择，请先询问保留还是替换：保留时传入 imageDecision=keep；替换时传入 imageDecision=replace 和新的 introductionImages。尚未提交审核。';

export const needsNewImages = `用户选择了替换介绍图，请先取得新图片再提交；目前没有替换任何图片。${recommendation}；先为整组图片列明张数、每张用途及生图消耗。已经授权的不再询问，其余旧图保持不变。`;

/**
 * Sent when there is no image, or when there is no introduction page and the user hasn't chosen to
 * skip it. Skipping lifts the need for the page alone, as the tool's own check does.
 */
export const incompleteMaterials = `材料不完整，尚未提交审核。先检查已有页面和真实截图，再由用户决定图片的制作方式。生成介绍页、AI 图片或视频都需要用户分别明确同意，同意发布不等于同意生成。至少需要 1 张介绍图，提供两个选项：${imageChoices}；${recommendation}。是否生成介绍页单独询问：mediaDecision=skip 只表示不生成介绍页，不能跳过介绍图。用户之前已经明确选择的不再询问。`;

export const confirmMaterials =
  '请向用户展示应用图标、按最终顺序编号并带说明的全部介绍图（第 1 张标注为应用广场封面）以及介绍页预览链接，由用户确认使用这些材料提交。要展示图片预览，不能只列文件名或地址。同意生成图片或选择制作方式不等于确认最终材料；材料有任何修改都要重新确认。确认后传入 materialsConfirmed=true。尚未提交审核。';
