// The ledger with Element Plus. Its page loads Vue and the library before this script.
import { areas, createRequests, newOrder, toPayload, warehouses } from './ledger';

/**
 * Read as soon as the script runs: without the library, the next line throws at once.
 */
const { ElementPlus, ElementPlusLocaleZhCn, Vue } = globalThis;
const { ElMessage } = ElementPlus;
/**
 * Error texts are shown here for all requests, so the methods below only decide whether to go on.
 */
const request = createRequests(text => ElMessage.error(text));
/**
 * Vue compiles this text in the browser, so names in it are looked up in data and methods only at
 * run time; rename them in both places. The column widths add up to 1000 in a table of 760, so 240
 * scroll beneath the fixed column. The pagination writes page before it calls load, which reads it
 * from there. The switch of a row is bound one way and follows row.enabled, which changes with the
 * reload.
 */
const template = `
  <el-config-provider :locale="locale">
    <el-form inline>
      <el-form-item label="关键词"><el-input v-model="filter.keyword" placeholder="请输入" clearable></el-input></el-form-item>
      <el-form-item label="仓库">
        <el-select v-model="filter.warehouse" placeholder="请选择" clearable style="width: 160px">
          <el-option v-for="name in warehouses" :key="name" :label="name" :value="name"></el-option>
        </el-select>
      </el-form-item>
      <el-button type="primary" @click="search">查询</el-button>
      <el-button @click="download">导出</el-button>
      <el-button type="success" @click="create">新建</el-button>
      <el-upload action="/api/import" :show-file-list="false" :on-success="() => say('导入成功')" style="display: inline-block; margin-left: 12px">
        <el-button>导入</el-button>
      </el-upload>
    </el-form>
    <el-table v-loading="isLoading" :data="orders" border style="width: 760px">
      <el-table-column prop="code" label="单号" width="140"></el-table-column>
      <el-table-column prop="customer" label="客户" width="140"></el-table-column>
      <el-table-column label="启用" width="90">
        <template #default="{ row }">
          <el-switch :model-value="row.enabled" @change="enabled => change('enable', { id: row.id, enabled })"></el-switch>
        </template>
      </el-table-column>
      <el-table-column prop="warehouse" label="仓库" width="100"></el-table-column>
      <el-table-column prop="quantity" label="数量" width="180"></el-table-column>
      <el-table-column prop="state" label="状态" width="160"></el-table-column>
      <el-table-column label="操作" width="190" fixed="right">
        <template #default="{ row }">
          <el-popconfirm title="确定通过吗？" @confirm="change('approve', row)">
            <template #reference><el-button v-if="row.state === '待审核'" link type="primary">通过</el-button></template>
          </el-popconfirm>
          <el-button link type="primary" @click="open(row)">详情</el-button>
          <el-popconfirm title="确定删除吗？" @confirm="change('remove', row)">
            <template #reference><el-button link type="danger">删除</el-button></template>
          </el-popconfirm>
        </template>
      </el-table-column>
    </el-table>
    <el-pagination layout="total, prev, pager, next" :total="total" :page-size="5" v-model:current-page="page" @current-change="load"></el-pagination>

    <el-dialog v-model="isCreating" title="新建出库单" width="560" top="4vh">
      <el-form ref="form" :model="order" :rules="rules" label-width="90px">
        <el-form-item label="客户" prop="customer">
          <el-select v-model="order.customer" filterable remote :remote-method="findCustomers" placeholder="请输入">
            <el-option v-for="name in customers" :key="name" :label="name" :value="name"></el-option>
          </el-select>
        </el-form-item>
        <el-form-item label="仓库" prop="warehouse">
          <el-select v-model="order.warehouse" placeholder="请选择">
            <el-option v-for="name in warehouses" :key="name" :label="name" :value="name"></el-option>
          </el-select>
        </el-form-item>
        <el-form-item label="地区"><el-cascader v-model="order.area" :options="areas" placeholder="请选择"></el-cascader></el-form-item>
        <el-form-item label="出库日期"><el-date-picker v-model="order.date" value-format="YYYY-MM-DD" placeholder="选择日期"></el-date-picker></el-form-item>
        <el-form-item label="数量"><el-input-number v-model="order.quantity" :min="1"></el-input-number></el-form-item>
        <el-form-item label="加急"><el-switch v-model="order.urgent"></el-switch></el-form-item>
        <el-form-item label="配送方式">
          <el-radio-group v-model="order.delivery"><el-radio value="自提">自提</el-radio><el-radio value="送货">送货</el-radio></el-radio-group>
        </el-form-item>
        <el-form-item label="备注"><el-input v-model="order.remark" type="textarea" placeholder="请输入"></el-input></el-form-item>
      </el-form>
      <template #footer>
        <el-button @click="isCreating = false">取消</el-button>
        <el-button type="primary" :loading="isSaving" @click="save">保存</el-button>
      </template>
    </el-dialog>

    <el-drawer v-model="isOpen" :title="shown.code" size="420">
      <el-tabs model-value="basic">
        <el-tab-pane label="基本信息" name="basic">{{ shown.customer }}，{{ shown.quantity }} 件</el-tab-pane>
        <el-tab-pane label="跟进记录" name="notes">
          <el-form label-width="90px">
            <el-form-item label="跟进内容"><el-input v-model="note" placeholder="请输入"></el-input></el-form-item>
            <el-button type="primary" @click="change('notes', { id: shown.id, text: note })">添加</el-button>
          </el-form>
        </el-tab-pane>
      </el-tabs>
    </el-drawer>
  </el-config-provider>
`;

// The library must be registered before mounting, since mounting draws the template and needs the
// el- components. The root element is made here, so the page needs only a body.
Vue.createApp({
  template,
  // The inputs write straight into filter, so paging, reloading and export use what is typed even
  // before 查询 is pressed. The keys of rules must match the prop of the form items. shown starts as
  // an empty object because the template reads shown.code before any row has been opened.
  data: () => ({
    locale: ElementPlusLocaleZhCn,
    warehouses,
    areas,
    customers: [],
    filter: { keyword: '', warehouse: '' },
    orders: [],
    total: 0,
    page: 1,
    isLoading: false,
    isCreating: false,
    isSaving: false,
    order: {},
    rules: {
      customer: [{ required: true, message: '请选择客户' }],
      warehouse: [{ required: true, message: '请选择仓库' }],
    },
    isOpen: false,
    shown: {},
    note: '',
  }),
  mounted() {
    // Fetches the first page; until then the table is empty.
    this.load();
  },
  methods: {
    say: text => ElMessage.success(text),
    // Takes no arguments: page and filter come from the state, and the number that the pagination
    // passes is ignored. An unset filter is still sent, as an empty text.
    async load() {
      this.isLoading = true;
      const { data, count } = await request('orders', { page: this.page, ...this.filter });
      // Rows, total and flag change together, so the mask goes only when the new rows are in
      // place. Until then the old rows stay beneath it.
      Object.assign(this, { orders: data, total: count, isLoading: false });
    },
    search() {
      // Must come before load, which reads it. A search made on page 3 could otherwise ask for a
      // page that the shorter result does not have.
      this.page = 1;
      this.load();
    },
    download() {
      // An untouched filter gives ?keyword=&warehouse=, as empty fields are not left out here.
      location.assign(`/api/export?${new URLSearchParams(this.filter)}`);
    },
    // The select calls this with the typed text and leaves the matching to the server. The answer
    // replaces the options, so names from an earlier search are gone.
    async findCustomers(keyword) {
      this.customers = (await request('customers', { keyword })).data;
    },
    create() {
      // Set before the dialog opens, so that the form starts with the values of newOrder and not
      // with those of the last order.
      this.order = newOrder();
      this.isCreating = true;
    },
    async save() {
      // validate rejects when a rule is broken; that becomes false, nothing is sent, and the form
      // shows its messages. The form reference exists because this runs from the button of the
      // opened dialog.
      if (!(await this.$refs.form.validate().catch(() => false))) return;
      this.isSaving = true;
      // A failed request becomes false, so isSaving is reset either way. The dialog then stays
      // open and keeps the input; only a truthy answer closes it.
      const isSaved = await request('orders', {}, toPayload(this.order)).catch(() => false);
      this.isSaving = false;
      if (!isSaved) return;
      this.isCreating = false;
      this.say('保存成功');
      // Not awaited: the dialog is already closed while the list reloads on the current page, with
      // the current filter.
      this.load();
    },
    open(row) {
      // All orders share one drawer and one note, so the note is emptied here; a text left unsent
      // on one order would otherwise show up under the next.
      Object.assign(this, { shown: row, note: '', isOpen: true });
    },
    // The operation name becomes the request's path and comes from the template: enable, approve,
    // remove or notes. If the request is rejected, neither the success message nor the reload
    // follows.
    async change(operation, input) {
      await request(operation, {}, input);
      this.say('操作成功');
      this.load();
    },
  },
})
  .use(ElementPlus)
  .mount(document.body.appendChild(document.createElement('main')));
