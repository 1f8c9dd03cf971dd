// The words with which sites name an action, and say what came of it.

export const complaint =
  /失败|错误|出错|有误|不对|不正确|不能|不可|不得|不允许|不存在|不足|不一致|不合法|不符合|必填|必须|无效|非法|无权|没有权限|已存在|已被|[该此][^\s，。！]*已经?(?:登记|录入|使用|占用|注册)|重复|超出|超过|过期|失效|未登录|未填|未选|异常|拒绝|请先|请输入|请填写|请选择|为空|error|invalid|required|fail|denied|exists|expired|incorrect|must/i;
/** The words of a page that consists of a result. The next page of a form also says 请选择, and that of a list 异常. */
export const failure =
  /失败|错误|出错|有误|(?:操作|系统|服务器?|程序|网络|发生|出现)异常|拒绝|无权|已存在|不存在|\b(error|failed|failure|denied)\b/i;
export const praise = /成功|已保存|已提交|已完成|success|saved|submitted/i;
/** How messages begin that say in other words what was done. They may go on with what to do next, but not with what wasn't done. */
const doneFirst =
  /^(?:[^\s，。！未没不请]{0,6}(?:完成|完毕)(?=[\s，。！,!])|已经?(?:登记|录入|添加|新增|创建|更新|修改|发送|发布|受理|入库|出库|下单)(?!过))(?!.*(?:失败|错误|有误|异常|拒绝|无效|(?<!勿)重复|不能|不可|无法|不得))/;
/** Whether a text says that something has been done. */
export const tellsDone = (text: string) => praise.test(text) || doneFirst.test(text);
/** Whether a text says that something is wrong. */
export const complains = (text: string) => complaint.test(text) && !tellsDone(text);

/** A number of its own, not part of a date, a time, an amount or the name of a record. */
const count = /(?<![\w./-]|\d[:,])(\d+)(?![\w./-]|[:,]\d)/;
const clauseEnd = /[，。；！,;!\n]/;

/**
 * What the counts of successes and failures in a text mean, each by a sign: 成功 1 条，失败 0 条 is "++", 成功 0 条，失败 1 条 is "--". The word that
 * belongs to a count may stand on either side.
 */
export function outcomeCounts(text: string): string {
  const parts = text.split(count);
  const signs = parts.map((part, at) => {
    if (at % 2 === 0) return '';
    const around = [parts[at - 1].split(clauseEnd).at(-1), parts[at + 1].split(clauseEnd)[0]];
    const word = around.find((one = '') => complaint.test(one) || praise.test(one));
    return word === undefined ? '' : complaint.test(word) === (Number(part) === 0) ? '+' : '-';
  });
  return signs.join('');
}

/** Some component libraries write 保 存. */
const joined = (name: string) => name.replace(/(\p{Script=Han})\s+(?=\p{Script=Han})/gu, '$1');
const submitting =
  /提交|保存|确定|确认|完成|添加|创建|下单|发布|发送|审核|审批|通过|驳回|同意|删除|修改|更新|登记|支付|付款|\b(submit|save|ok|send|add|create|delete|update|confirm|apply)\b/i;

/** Whether an action is called like one that saves a whole form. */
export const savesForm = (name: string) => /提交|保存|submit|save/i.test(joined(name));
/** Whether an action is called like one that makes a file, for which sites take their time. */
export const makesFile = (name: string) => /导出|下载|export|download/i.test(joined(name));
/** Whether an action is called like one that submits something. */
export const submits = (name: string) => submitting.test(joined(name));
