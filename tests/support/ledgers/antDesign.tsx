/*
 * Draws an order ledger with Ant Design, as a page on which work with that library's widgets can
 * be tried. Ledger keeps the filter, the page number and the loaded orders, and load replaces the
 * orders from the server. Changes to a row go through change, which sends the operation and then
 * loads again. NewOrder is a separate dialog with its own form state; it reports back through
 * onClose and onSaved.
 */
import {
  Button,
  Cascader,
  ConfigProvider,
  DatePicker,
  Drawer,
  Form,
  Input,
  InputNumber,
  Modal,
  message,
  Popconfirm,
  Radio,
  Select,
  Switch,
  Table,
  Tabs,
  Upload,
} from 'antd';
import chinese from 'antd/locale/zh_CN';
import { useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { areas, createRequests, newOrder, toPayload, warehouses } from './ledger';

/**
 * The callback shows the text it is given as an error message, so the callers below show only
 * their successes.
 */
const request = createRequests(text => void message.error(text));
/**
 * The name serves as value and label alike: ['自提'] gives [{ value: '自提', label: '自提' }]. What is
 * picked is therefore sent as the text on the screen.
 */
const asOptions = (names: string[]) => names.map(name => ({ value: name, label: name }));

interface Order {
  id: number;
  code: string;
  customer: string;
  quantity: number;
  state: string;
  enabled: boolean;
}

function Ledger() {
  const [filter, setFilter] = useState<Record<string, string>>({});
  const [page, setPage] = useState(1);
  // Undefined means that a load is under way; the table takes its loading mark from that.
  const [orders, setOrders] = useState<{ data: Order[]; count: number }>();
  const [isCreating, setCreating] = useState(false);
  const [shown, setShown] = useState<Order>();

  // The defaults are the page and filter of the render in which the caller was made. State set
  // just before a call is not seen here, so a new filter must be handed in.
  async function load(number = page, by = filter) {
    setPage(number);
    setOrders(undefined);
    setOrders(await request('orders', { page: String(number), ...by }));
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the orders are loaded once, then on request
  useEffect(() => void load(), []);
  // A rejected request ends this before the success message and the reload. The reload keeps the
  // current page and filter.
  async function change(operation: string, input: object) {
    await request(operation, {}, input);
    message.success('操作成功');
    await load();
  }
  // Drops empty fields: { keyword: 'A', warehouse: undefined } becomes { keyword: 'A' }. Otherwise
  // URLSearchParams would write the word undefined into the export address. The new filter goes to
  // load directly, because setFilter takes effect only with the next render, and the page returns
  // to 1, as the old number may lie past the end of the new result.
  function search(values: Record<string, string>) {
    const by = Object.fromEntries(Object.entries(values).filter(([, value]) => value));
    setFilter(by);
    void load(1, by);
  }

  // NewOrder is mounted only while an order is being created, so its fields start anew at each
  // opening. The key on Tabs does the same for the drawer: showing another order goes back to the
  // first tab and drops an unsent note. Export uses the filter last searched for, not what is
  // being typed.
  return (
    <main style={{ padding: 16 }}>
      <Form layout="inline" onFinish={search}>
        <Form.Item label="关键词" name="keyword">
          <Input placeholder="请输入" allowClear />
        </Form.Item>
        <Form.Item label="仓库" name="warehouse">
          <Select placeholder="请选择" allowClear options={asOptions(warehouses)} style={{ width: 140 }} />
        </Form.Item>
        <Button type="primary" htmlType="submit">
          查询
        </Button>
        <Button onClick={() => location.assign(`/api/export?${new URLSearchParams(filter)}`)}>导出</Button>
        <Button onClick={() => setCreating(true)}>新建</Button>
        <Upload action="/api/import" showUploadList={false} onChange={({ file }) => file.status === 'done' && message.success('导入成功')}>
          <Button>导入</Button>
        </Upload>
      </Form>
      <Table<Order>
        rowKey="id"
        loading={!orders}
        dataSource={orders?.data}
        scroll={{ x: 1000 }}
        style={{ width: 760 }}
        pagination={{ current: page, pageSize: 5, total: orders?.count, onChange: number => void load(number) }}
        columns={[
          { title: '单号', dataIndex: 'code' },
          { title: '客户', dataIndex: 'customer' },
          {
            title: '启用',
            // The switch is controlled by the row, so a click does not turn it; it turns when the
            // reload brings the new value.
            render: (_, { id, enabled }) => <Switch checked={enabled} onChange={on => void change('enable', { id, enabled: on })} />,
          },
          { title: '仓库', dataIndex: 'warehouse' },
          { title: '数量', dataIndex: 'quantity' },
          { title: '状态', dataIndex: 'state' },
          {
            title: '操作',
            fixed: 'right',
            width: 180,
            // Only rows in the state 待审核 offer approval. Approval and removal send the whole row
            // as input, after a confirmation. The table is 760 wide but its content 1000, so the
            // other columns scroll beneath this fixed one.
            render: (_, row) => (
              <>
                {row.state === '待审核' && (
                  <Popconfirm title="确定通过吗？" onConfirm={() => change('approve', row)}>
                    <Button type="link" size="small">
                      通过
                    </Button>
                  </Popconfirm>
                )}
                <Button type="link" size="small" onClick={() => setShown(row)}>
                  详情
                </Button>
                <Popconfirm title="确定删除吗？" onConfirm={() => change('remove', row)}>
                  <Button type="link" size="small" danger>
                    删除
                  </Button>
                </Popconfirm>
              </>
            ),
          },
        ]}
      />
      {isCreating && <NewOrder onClose={() => setCreating(false)} onSaved={() => void load()} />}
      <Drawer open={shown !== undefined} title={shown?.code} onClose={() => setShown(undefined)}>
        <Tabs
          key={shown?.id}
          items={[
            { key: 'basic', label: '基本信息', children: `${shown?.customer}，${shown?.quantity} 件` },
            {
              key: 'notes',
              label: '跟进记录',
              children: (
                <Form onFinish={({ text }) => change('notes', { id: shown?.id, text })}>
                  <Form.Item label="跟进内容" name="text">
                    <Input placeholder="请输入" />
                  </Form.Item>
                  <Button type="primary" htmlType="submit">
                    添加
                  </Button>
                </Form>
              ),
            },
          ]}
        />
      </Drawer>
    </main>
  );
}

/**
 * The parent unmounts this dialog in onClose, and the form, the customer list and the saving flag
 * go with it.
 */
function NewOrder({ onClose, onSaved }: { onClose(): void; onSaved(): void }) {
  const [form] = Form.useForm();
  const [customers, setCustomers] = useState<string[]>([]);
  const [isSaving, setSaving] = useState(false);
  // Builds the rule for a field that must be filled: required('仓库') complains with 请选择仓库.
  const required = (what: string) => [{ required: true, message: `请选择${what}` }];

  async function save() {
    // Rejects when a required field is empty, so nothing is sent and the form marks the field. The
    // date is taken out because the picker gives a date object, while the payload gets text such
    // as 2024-05-01, or an empty text if none was picked.
    const { date, ...order } = await form.validateFields();
    setSaving(true);
    // A rejected request becomes false, so the saving flag is cleared in either case and the
    // dialog stays open with what was entered.
    const isSaved = await request('orders', {}, toPayload({ ...order, date: date?.format('YYYY-MM-DD') ?? '' })).catch(() => false);
    setSaving(false);
    if (!isSaved) return;
    message.success('保存成功');
    // Closes first and then lets the ledger load, so the new list appears without the dialog over
    // it.
    onClose();
    onSaved();
  }

  // Customer, warehouse and date start as undefined, because an empty text would count as a value
  // and hide the placeholder. The customer list is empty until something is typed: filterOption is
  // off, so the server does the matching, and its names become the options.
  return (
    <Modal open title="新建出库单" style={{ top: 20 }} okText="保存" confirmLoading={isSaving} onOk={save} onCancel={onClose}>
      <Form
        form={form}
        labelCol={{ span: 5 }}
        initialValues={{ ...newOrder(), customer: undefined, warehouse: undefined, date: undefined }}
      >
        <Form.Item label="客户" name="customer" rules={required('客户')}>
          <Select
            placeholder="请输入"
            showSearch={{ filterOption: false, onSearch: async keyword => setCustomers((await request('customers', { keyword })).data) }}
            options={asOptions(customers)}
          />
        </Form.Item>
        <Form.Item label="仓库" name="warehouse" rules={required('仓库')}>
          <Select placeholder="请选择" options={asOptions(warehouses)} />
        </Form.Item>
        <Form.Item label="地区" name="area">
          <Cascader placeholder="请选择" options={areas} />
        </Form.Item>
        <Form.Item label="出库日期" name="date">
          <DatePicker placeholder="选择日期" />
        </Form.Item>
        <Form.Item label="数量" name="quantity">
          <InputNumber min={1} />
        </Form.Item>
        <Form.Item label="加急" name="urgent" valuePropName="checked">
          <Switch />
        </Form.Item>
        <Form.Item label="配送方式" name="delivery">
          <Radio.Group options={asOptions(['自提', '送货'])} />
        </Form.Item>
        <Form.Item label="备注" name="remark">
          <Input.TextArea placeholder="请输入" />
        </Form.Item>
      </Form>
    </Modal>
  );
}

// The script makes its own root element, so the page needs nothing but a body. The locale supplies
// the library's own captions, such as those on the confirmation buttons.
createRoot(document.body.appendChild(document.createElement('div'))).render(
  <ConfigProvider locale={chinese}>
    <Ledger />
  </ConfigProvider>,
);
