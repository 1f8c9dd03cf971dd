// The ledger with layui. Its page loads the library before this script.
import { areas, createRequests, toPayload, warehouses } from './ledger';

/**
 * Taken from the global object when the script runs, so layui must be there with these modules
 * already loaded.
 */
const { $, element, form, laydate, layer, laytpl, table, upload } = globalThis.layui;
const request = createRequests(text => layer.msg(text, { icon: 2 }));
/**
 * Accepts a selector or a jQuery object and adds the names after the options already there, so a
 * placeholder stays first. layui draws its own list over the select, so the new options show only
 * after form.render.
 */
const fill = (select, names) => $(select).append(names.map(name => new Option(name, name)));
/**
 * With a filter the table goes back to page 1: reload({ keyword: 'A' }) passes that filter and {
 * curr: 1 }. Without one no page is passed, and the table stays where it is.
 */
const reload = where => table.reload('orders', { where, ...(where && { page: { curr: 1 } }) });
/**
 * Sends one operation and then refreshes the table in place. A rejected request skips both the
 * message and the refresh.
 */
async function change(operation, input) {
  await request(operation, {}, input);
  layer.msg('操作成功', { icon: 1 });
  reload();
}

// Must come before the calls below, which look up these elements. The text/html scripts are not
// run; they hold templates, so ids within them, such as date, exist only once a dialog has been
// filled from them. In a template {{= }} inserts a value and {{# }} runs a statement. The hidden
// save button in the order form lets the dialog's own button submit it.
document.body.innerHTML = `
  <div style="padding: 16px; width: 760px">
    <form class="layui-form layui-row" lay-filter="filter">
      <div class="layui-inline">
        <label class="layui-form-label">关键词</label>
        <div class="layui-input-inline"><input name="keyword" placeholder="请输入" class="layui-input" /></div>
      </div>
      <div class="layui-inline">
        <label class="layui-form-label">仓库</label>
        <div class="layui-input-inline"><select name="warehouse"><option value="">请选择</option></select></div>
      </div>
      <div>
        <button class="layui-btn" lay-submit lay-filter="search">查询</button>
        <button type="button" class="layui-btn layui-btn-primary" id="export">导出</button>
        <button type="button" class="layui-btn" id="create">新建</button>
        <button type="button" class="layui-btn layui-btn-primary" id="import">导入</button>
      </div>
    </form>
    <table id="orders" lay-filter="orders"></table>
  </div>

  <script type="text/html" id="enabled">
    <input type="checkbox" value="{{= d.id }}" lay-skin="switch" lay-filter="enabled" {{= d.enabled ? 'checked' : '' }} />
  </script>
  <script type="text/html" id="actions">
    {{# if (d.state === '待审核') { }}<a class="layui-btn layui-btn-xs" lay-event="approve">通过</a>{{# } }}
    <a class="layui-btn layui-btn-xs layui-btn-primary" lay-event="open">详情</a>
    <a class="layui-btn layui-btn-xs layui-btn-danger" lay-event="remove">删除</a>
  </script>
  <script type="text/html" id="order">
    <form class="layui-form" lay-filter="order" style="padding: 16px 40px 0 0">
      <div class="layui-form-item">
        <label class="layui-form-label"><i style="color: red">*</i> 客户</label>
        <div class="layui-input-block"><select name="customer" lay-search lay-verify="required" lay-reqtext="请选择客户"><option value="">请输入</option></select></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label"><i style="color: red">*</i> 仓库</label>
        <div class="layui-input-block"><select name="warehouse" lay-verify="required" lay-reqtext="请选择仓库"><option value="">请选择</option></select></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">地区</label>
        <div class="layui-input-inline"><select name="province" lay-filter="province"><option value="">请选择省</option></select></div>
        <div class="layui-input-inline"><select name="city"><option value="">请选择市</option></select></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">出库日期</label>
        <div class="layui-input-block"><input name="date" id="date" placeholder="选择日期" autocomplete="off" class="layui-input" /></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">数量</label>
        <div class="layui-input-block"><input name="quantity" type="number" value="1" class="layui-input" /></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">加急</label>
        <div class="layui-input-block"><input name="urgent" type="checkbox" lay-skin="switch" /></div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">配送方式</label>
        <div class="layui-input-block">
          <input name="delivery" type="radio" value="自提" title="自提" checked />
          <input name="delivery" type="radio" value="送货" title="送货" />
        </div>
      </div>
      <div class="layui-form-item">
        <label class="layui-form-label">备注</label>
        <div class="layui-input-block"><textarea name="remark" placeholder="请输入" class="layui-textarea"></textarea></div>
      </div>
      <button lay-submit lay-filter="save" style="display: none"></button>
    </form>
  </script>
  <script type="text/html" id="details">
    <div class="layui-tab">
      <ul class="layui-tab-title"><li class="layui-this">基本信息</li><li>跟进记录</li></ul>
      <div class="layui-tab-content">
        <div class="layui-tab-item layui-show">{{= d.customer }}，{{= d.quantity }} 件</div>
        <div class="layui-tab-item">
          <form class="layui-form">
            <div class="layui-form-item">
              <label class="layui-form-label">跟进内容</label>
              <div class="layui-input-block"><input name="text" placeholder="请输入" class="layui-input" /></div>
            </div>
            <button class="layui-btn" lay-submit lay-filter="note">添加</button>
          </form>
        </div>
      </div>
    </div>
  </script>
`;
fill('[name=warehouse]', warehouses);
// Comes after the options are filled in, because layui builds its visible list from the options
// present at this moment.
form.render();
// The table fetches its rows itself, without request, and names the page length size: the first
// call carries page=1 and size=5. The columns add up to 1000 in a frame of 760, so the middle ones
// scroll. layui draws fixed columns in a table of their own above the main one, so their texts
// occur twice in the document.
table.render({
  elem: '#orders',
  url: '/api/orders',
  request: { limitName: 'size' },
  limit: 5,
  limits: [5, 10],
  page: true,
  cols: [
    [
      { field: 'code', title: '单号', width: 140, fixed: 'left' },
      { field: 'customer', title: '客户', width: 140 },
      { title: '启用', width: 100, templet: '#enabled' },
      { field: 'warehouse', title: '仓库', width: 100 },
      { field: 'quantity', title: '数量', width: 180 },
      { field: 'state', title: '状态', width: 160 },
      { title: '操作', width: 180, fixed: 'right', toolbar: '#actions' },
    ],
  ],
});
form.on('submit(search)', ({ field }) => {
  reload(field);
  // Stops the browser's own submit, which would load the page anew.
  return false;
});
$('#export').on('click', () => {
  // Reads the fields as they are now, even if no search has been made with them.
  location.assign(`/api/export?${new URLSearchParams(form.val('filter'))}`);
});
// The file is sent as soon as it is chosen. Without accept 'file', layui takes only images.
upload.render({ elem: '#import', url: '/api/import', accept: 'file', done: () => layer.msg('导入成功', { icon: 1 }) });
// The template puts the order's id into the checkbox value, so it arrives as text. The box has
// already turned when this runs, so checked is the new state.
form.on('switch(enabled)', ({ elem, value }) => change('enable', { id: value, enabled: elem.checked }));

// The event is the lay-event of the pressed link. Apart from open, it is also the name of the
// operation sent to the server, so the two must stay equal.
table.on('tool(orders)', ({ event, data }) => {
  if (event === 'open') return open(data);
  const question = event === 'approve' ? '确定通过吗？' : '确定删除吗？';
  layer.confirm(question, { title: '提示' }, index => {
    // A confirmation with its own callback does not close by itself.
    layer.close(index);
    change(event, data);
  });
});
function open(data) {
  layer.open({
    type: 1,
    title: data.code,
    offset: 'r',
    anim: 'slideLeft',
    area: ['420px', '100%'],
    content: laytpl($('#details').html()).render(data),
  });
  // The tabs came into the document just now, after layui had set up the page, so they are set up
  // here.
  element.render('tab');
  // Registering under the same filter again replaces the earlier handler, so a note goes to the
  // order opened last.
  form.on('submit(note)', ({ field }) => {
    change('notes', { id: data.id, text: field.text });
    return false;
  });
}

$('#create').on('click', async () => {
  // Asks without a keyword before the dialog opens; lay-search then filters these names in the
  // browser. If the request is rejected, no dialog appears.
  const { data: customers } = await request('customers');
  const index = layer.open({
    type: 1,
    title: '新建出库单',
    area: ['600px', '600px'],
    btn: ['保存', '取消'],
    content: $('#order').html(),
    // Runs once the form is in the document. The search stays within the dialog because the filter
    // form has a warehouse field too, which would get its names a second time.
    success: dialog => {
      fill(dialog.find('[name=customer]'), customers);
      fill(dialog.find('[name=warehouse]'), warehouses);
      fill(
        dialog.find('[name=province]'),
        areas.map(({ value }) => value),
      );
      // Needs the input in the document, so it cannot run before the dialog is open.
      laydate.render({ elem: '#date' });
      // Comes last, so that the lists are drawn with the options added above.
      form.render();
    },
    // Clicks the hidden submit button, so that layui checks the required fields first. With its
    // own callback the dialog stays open until the save handler closes it.
    yes: (_, dialog) => dialog.find('[lay-submit]').trigger('click'),
  });
  form.on('select(province)', ({ value }) => {
    // Removes the cities of the province chosen before but keeps the first option, the
    // placeholder.
    $('[name=city]').children().slice(1).remove();
    // Going back to the province placeholder finds no area, so the list of cities stays empty.
    fill('[name=city]', areas.find(area => area.value === value)?.children.map(child => child.value) ?? []);
    form.render('select');
  });
  // The form gives flat fields, which are brought into the payload's shape. A province without a
  // city gives an area of one entry, and neither gives an empty list. A switch that is off is
  // missing from the fields, so urgent becomes false; when on, it is a text and becomes true.
  form.on('submit(save)', ({ field: { province, city, urgent, ...order } }) => {
    request('orders', {}, toPayload({ ...order, area: [province, city].filter(Boolean), urgent: Boolean(urgent) })).then(
      () => {
        // Closes this dialog only after the server has accepted the order. On a rejection the
        // empty second callback leaves it open with its input.
        layer.close(index);
        layer.msg('保存成功', { icon: 1 });
        reload();
      },
      () => {},
    );
    // Returned at once, while the request is still running, to keep the browser from submitting
    // the form itself.
    return false;
  });
});
