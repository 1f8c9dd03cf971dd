import type { StepAction } from '../skill/spec';

/** One kind of step that a person can choose while recording, named as in the workflow editor. */
export interface RecordingNode {
  action: StepAction;
  label: string;
  category: string;
  /** Only present as false: the node can't come out of one click on a page. */
  recordable?: false;
  reason?: string;
}

const [page, file, data, check, flow, more] = ['网页操作', '文件', '数据', '验证', '流程控制', '高级操作'];
const node = (action: StepAction, label: string, category: string, reason?: string): RecordingNode => ({
  action,
  label,
  category,
  ...(reason && { recordable: false, reason }),
});

/** Every step action of the workflow editor, in the editor's order. */
export const RECORDING_NODE_CATALOG: readonly RecordingNode[] = [
  node('navigate', '打开网页', page),
  node('click', '点击', page),
  node('check', '勾选/取消勾选', page),
  node('hover', '鼠标悬停', page),
  node('input', '填写', page),
  node('select', '选择', page),
  node('upload', '上传文件', file),
  node('download', '下载文件', file),
  node('extract', '数据采集', data),
  node('extractRecord', '结构化采集', data),
  node('verify', '成果验证', check),
  node('assign', '变量赋值', data, '请在编辑器中选择已有变量'),
  node('wait', '等待', flow),
  node('waitFor', '等待条件', flow),
  node('forEach', '批量操作', flow),
  node('if', '条件分支', flow),
  node('while', '条件循环', flow),
  node('break', '退出循环', flow, '请在循环内部添加'),
  node('continue', '跳到下一轮', flow, '请在循环内部添加'),
  node('subflow', '调用子流程', flow, '请在编辑器中选择子流程'),
  node('drag', '拖拽', more, '直接在网页上完成拖拽即可录制'),
  node('visualClick', '视觉定位点击', more),
  node('scroll', '滚动', more),
  node('key', '键盘按键', more),
  node('tab', '标签页', more),
  node('browser', '浏览器导航', more),
  node('script', 'Python 脚本', data),
];
