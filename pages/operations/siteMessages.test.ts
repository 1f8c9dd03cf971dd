/*
 * Loads small pieces of markup into a page, runs the `siteMessages` operation there and compares
 * its answer. The first test is a table: each case has a title, its markup and the messages
 * expected from it, and one shared body handles them. Cases with an empty list make sure that a
 * question, or a red sign, amount or button, yields nothing. The second test asks for the page's
 * texts instead.
 */
import { expect } from 'vitest';
import type { SiteMessage } from '../../common/skill/pageOperations';
import { ask } from '../../tests/support/operations';
import { test } from '../../tests/support/page';

// As component libraries and plain pages write them.
test.for<[string, string, string[]]>([
  [
    'antd: a message',
    `<div class="ant-message ant-message-top"><div class="ant-message-notice-wrapper"><div class="ant-message-notice"><div
      class="ant-message-notice-content"><div class="ant-message-custom-content ant-message-error"><span class="anticon"></span><span>手机号已存在</span>
      </div></div></div></div></div>`,
    ['notice error 手机号已存在'],
  ],
  [
    'Element: two messages',
    `<div class="el-message el-message--error" role="alert"><i class="el-icon el-message__icon"></i><p class="el-message__content">库存不足</p></div>
     <div class="el-message el-message--success" role="alert"><p class="el-message__content">保存成功</p></div>`,
    ['notice error 库存不足', 'notice success 保存成功'],
  ],
  [
    'Element: a question is no message',
    `<div class="is-message-box" role="dialog"><div class="el-message-box"><button class="el-message-box__headerbtn"><i></i></button>
      <i class="el-message-box-icon--warning"></i><div class="el-message-box__message"><p>删除后不能恢复，确定删除？</p></div>
      <div class="el-message-box__btns"><button>取消</button><button>确定</button></div></div></div>`,
    [],
  ],
  [
    'Element: a box, with its reason before its title',
    `<div role="dialog"><div class="el-message-box"><div class="el-message-box__header"><div class="el-message-box__title"><span>提示</span></div></div>
      <div class="el-message-box__content"><div class="el-message-box__message"><p>发票号码重复</p></div></div>
      <div class="el-message-box__btns"><button>确定</button></div></div></div>`,
    ['notice  发票号码重复', 'notice  提示'],
  ],
  [
    'Layui: a message',
    `<div class="layui-layer layui-layer-dialog layui-layer-msg"><div class="layui-layer-content"><i class="layui-icon layui-icon-error"></i>编号重复</div></div>`,
    ['notice error 编号重复'],
  ],
  [
    'MUI: an alert',
    `<div class="MuiAlert-root MuiAlert-colorError" role="alert"><div class="MuiAlert-message">名称重复</div></div>`,
    ['notice error 名称重复'],
  ],
  [
    'antd: a field',
    `<div class="ant-form-item ant-form-item-has-error"><label>手机</label><input class="ant-input-status-error">
      <div class="ant-form-item-explain"><div class="ant-form-item-explain-error">格式不对</div></div></div>`,
    ['field error 格式不对'],
  ],
  [
    'Element: a field',
    `<div class="el-form-item is-error"><label>客户</label><input><div class="el-form-item__error">请选择客户</div></div>`,
    ['field error 请选择客户'],
  ],
  [
    'Element: a field whose message is announced',
    `<form><div role="alert">保存失败</div><div class="el-form-item is-error"><label>手机</label><div><input>
      <div class="el-form-item__error" role="alert">格式不对</div></div></div><input><button>保存</button></form>`,
    ['notice  保存失败', 'notice error 格式不对', 'field error 格式不对'],
  ],
  ['red words below a field', '<input><span style="color: #f00">邮箱格式不正确</span>', ['field error 邮箱格式不正确']],
  [
    'the states of records are no messages, errors in a table of fields are',
    `<table><tr><td>单号<td><input><span style="color: #d00">单号重复</span><tr><td>金额<td><input></table>
     <table><tr><td><input type=checkbox>甲<td class=text-danger>已过期<tr><td><input type=checkbox>乙<td class=text-danger>异常</table>`,
    ['field error 单号重复'],
  ],
  [
    'red signs, amounts and buttons say nothing',
    '<label><i style="color:red">*</i>名称</label><td style="color:red">欠款 300</td><button class="btn-danger">删除</button><a style="color:red">清除无效数据</a>',
    [],
  ],
])('%s', async ([, html, expected], { page }) => {
  await page.setContent(html);
  const { messages } = (await ask(page, { kind: 'siteMessages' })) as { messages: SiteMessage[] };
  // Order and number count too: notices come before field errors, and one message too many fails
  // the case. An empty tone leaves two spaces, as in `notice  提示`. The `id` and `isOfRecord` of a
  // message are not compared. A field's error with the role of an alert is expected twice, once as
  // a notice and once for its field.
  expect(messages.map(({ kind, tone, text }) => `${kind} ${tone} ${text}`)).toEqual(expected);
});

test('the texts of a page are those outside controls and records', async ({ page }) => {
  // The form's own words are read with a space for each child element, which gives `仓库 单据 已锁定`,
  // and the bold number becomes a text of its own. The list entry holds only a line break, so it
  // is read whole and the break turns into a space. The table has two rows and no fields, so it
  // counts as records and is skipped, as are the hidden paragraph, the button and the select.
  await page.setContent(`<h2>入库登记</h2><p hidden>保存失败</p><form>仓库 <input value="总仓"><button>保存</button> 单据 <b>RK-1</b> 已锁定
    <ul><li>该期间<br>已结账</ul></form><select><option>北仓</select><table><tr><td>RK-2<td>草稿<tr><td>RK-3<td>草稿</table>`);
  // Without `withTexts`, the operation returns an empty list of texts.
  const { texts } = await ask(page, { kind: 'siteMessages', withTexts: true });
  expect(texts).toEqual(['入库登记', '仓库 单据 已锁定', 'RK-1', '该期间 已结账']);
});
