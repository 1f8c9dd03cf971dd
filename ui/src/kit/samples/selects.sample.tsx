/*
 * Collects the variants of the searchable select in one grid: a tree, creatable entries, lookup by
 * function, a very long list, a stored value without an option, free text and a failing load. All
 * the selects share the `values` record through `field`, while the number field has a state of its
 * own.
 */
import { useState } from 'react';
import { Box, type Choice, MenuItem, NumberField, PageContainer, PageHeader, SearchSelect, UnifiedTextField } from '..';

/**
 * The tree is a flat list in display order: `depth` gives the level and `parentValue` the link, so
 * `100201` at depth 2 sits under `1002`, which sits under `1`.
 */
const subjects: Choice[] = [
  { value: '1', label: '资产', depth: 0, hasChildren: true },
  { value: '1001', label: '库存现金', depth: 1, parentValue: '1' },
  { value: '1002', label: '银行存款', depth: 1, parentValue: '1', hasChildren: true },
  { value: '100201', label: '银行存款—招商银行杭州分行营业部基本账户', depth: 2, parentValue: '1002' },
  { value: '2', label: '负债', depth: 0, hasChildren: true },
  { value: '2202', label: '应付账款', depth: 1, parentValue: '2' },
];
const customers = Array.from({ length: 10_000 }, (_, index) => ({ value: `c${index}`, label: `客户 ${index + 1} 号` }));

export default function Selects() {
  // `stored` starts with a value that its empty option list does not contain, so its text has to
  // come from `chosenLabel`. `brand` starts on an existing option.
  const [values, setValues] = useState<Record<string, string>>({ stored: 'gone', brand: 'b1' });
  // Null stands for an empty number field, which is different from 0.
  const [count, setCount] = useState<number | null>(3);
  const [brands, setBrands] = useState<Choice[]>([
    { value: 'b1', label: '栖梧' },
    { value: 'b2', label: 'ABC 工业' },
  ]);
  // Binds a select to one entry of `values` by name; a name without an entry reads as an empty
  // string.
  const field = (name: string) => ({
    value: values[name] ?? '',
    // Merges into the latest record, so a change to one select keeps the values of the others.
    onChange: (value: string) => setValues(old => ({ ...old, [name]: value })),
  });
  return (
    <PageContainer>
      <PageHeader title="选择和数字" description="输入文字查找；没有的条目可以直接新建" />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(260px, 1fr))', gap: 2.5, mt: 1 }}>
        <SearchSelect {...field('subject')} label="会计科目" options={subjects} />
        <SearchSelect
          {...field('brand')}
          label="品牌"
          options={brands}
          onCreate={async name => {
            await new Promise(done => setTimeout(done, 500));
            const made = { value: `b-${name}`, label: name };
            // The new brand joins the options as well as being returned, so that the value then
            // chosen has a matching entry. Creating "X" gives the value `b-X`.
            setBrands(old => [...old, made]);
            return made;
          }}
        />
        <SearchSelect
          {...field('customer')}
          label="客户（由服务器查找）"
          options={async typed => {
            await new Promise(done => setTimeout(done, 300));
            // Returns at most 20 of the 10,000 customers. Empty input matches every label, so the
            // first 20 appear before anything is typed.
            return customers.filter(customer => customer.label.includes(typed)).slice(0, 20);
          }}
        />
        <SearchSelect {...field('all')} label="客户（10,000 个）" options={customers} />
        <SearchSelect {...field('stored')} label="已停用的仓库" options={[]} chosenLabel="杭州一号仓（已停用）" />
        <SearchSelect {...field('free')} label="单位" options={['件', '箱', '托'].map(unit => ({ value: unit, label: unit }))} freeText />
        <SearchSelect
          {...field('failing')}
          label="读取失败"
          options={() => Promise.reject(new Error('网络连接已断开'))}
          error
          helperText="请选择客户"
        />
        <NumberField label="数量（1 至 99）" value={count} onChange={setCount} min={1} max={99} decimals={0} />
        <UnifiedTextField select label="状态" value={1} onChange={() => {}}>
          <MenuItem value={1}>启用</MenuItem>
          <MenuItem value={0}>停用</MenuItem>
        </UnifiedTextField>
      </Box>
    </PageContainer>
  );
}
