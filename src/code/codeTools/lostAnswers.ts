/** What the model is told when a request got no answer. It may have been carried out, so the model must not repeat it. */
export const unconfirmed = {
  release: '发布仍在进行，结果尚未确认。请先查询正式发布历史，不要重复发布。',
  template: '模板投稿仍在进行，结果尚未确认。请先查询模板投稿历史，不要重复投稿。',
  sync: '代码同步仍在进行，结果尚未确认。请稍后先查看同步状态，不要重复操作。',
  marketplace:
    '提交请求连接中断，结果尚未确认。请先用 manage_marketplace_version(action=query) 查询该版本的审核状态；如需重试，保持同一版本与材料，不要重新截图或生成图片。',
};
