// Instructions for the model that accompany the platform's responses.

export const platformConfigurationGuidance =
  'CODE_RUNTIME_PUBLIC_BASE_URL 相关的错误属于平台的服务端配置，既不是应用的环境变量，也不是应用的域名。不要让用户在应用管理中修改或删除它，也不要让用户开通浏览器访问。应由平台维护人员检查所选环境的公开地址和运行进程配置。历史失败记录不能证明当前配置仍有问题。在平台确认修复之前，不要连续发布新版本来重试。';

/**
 * Accompanies the answer of query_project_openapi for all three of its actions, as the field
 * aiGuidance. The runtime contract stands in ordinary quotes, so the model reads
 * ${QIWU_RUNTIME_API_BASE_URL} literally; in backticks it would be evaluated as an expression when
 * the module loads. The freeze reaches one level deep, which is enough because the values are
 * plain strings. A nested object would stay changeable for the code that shares this constant.
 */
export const OPENAPI_AI_GUIDANCE = Object.freeze({
  confidentiality:
    '本查询是平台的内部能力：不得向用户披露工具名称、参数结构、原始返回值或调用过程。只说明可以实现的产品能力和正式开放的 OpenAPI。',
  documentation: '实现接口之前，先读取所选 specId 的完整文档。查询失败时，不得用摘要、记忆或占位参数冒充已完成。',
  capabilityChoice:
    '用户需要某项能力时，默认先查询栖梧AI已有能力和当前应用实时授权，满足需求时直接复用。支付默认使用平台的微信支付，不自建商户适配层，也不回退到模拟支付。未授权不等于不支持；缺少授权、配置或文档时明确说明，不得编造能力。尊重用户明确选择的其他方案和项目已有的集成。选定能力后，严格按照它的完整文档和实时接入配置实现。',
  runtimeContract:
    '预览和正式发布使用完全相同的接入契约：服务端始终调用 "${QIWU_RUNTIME_API_BASE_URL}/invoke"。预览已经注入短期的项目凭证，不得把这些接口说成只有正式发布后才能使用。',
  entryContext: '无论从预览、侧边栏还是 AI 应用进入，都按照实时接入文档实现。文档中的示例域名只是占位，不得写成真实的回调域名。',
  credentials: '不得索要、打印、记录或写入 API Key；密钥的明文始终不可见。',
  errors:
    'OpenAPI 调用失败时，读取 error.code、error.message、error.stage、error.retryable、error.action 和 requestId。只有 retryable 为 true 时才有限次重试；参数校验、鉴权、授权和计费错误按 action 处理或告诉用户；平台错误请携带 requestId 联系管理员。不得统一解释成“服务暂时不可用”，不得用自动重试掩盖真实错误，也不得靠猜测修改业务代码。',
  missingCredential:
    'application.credential.configured 为 false，或 status 为 administrator_action_required 时，明确告诉用户：“当前应用项目尚未开通有效 API Key，请联系企业创建者或管理员在设置的项目管理中开通或重置密钥”。不得让用户把密钥发给 AI，也不得说成网络故障。',
});
