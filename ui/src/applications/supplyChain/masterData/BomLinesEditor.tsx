/*
 * Edits the component lines of a BOM inside a form store that the caller owns. Each card sends
 * partial changes back by line key, and costs are derived from the lines on each render instead of
 * being stored in the form. When a typed component does not exist yet, the editor remembers which
 * line asked for it and opens a dialog. The dialog creates the item and then writes the new
 * component and its price into that line.
 */
import { useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import { supplyChainApi } from '../../../api/supplyChain';
import {
  AddIcon,
  Box,
  Button,
  DeleteIcon,
  type FieldDefinition,
  FieldGroup,
  FormDialog,
  type FormStore,
  fontSizes,
  IconButton,
  ListPanel,
  NumberField,
  NumberTextField,
  ToneChip,
  useSave,
} from '../../../kit';
import { quantityText } from '../pieces/cellTexts';
import { linesOf } from '../pieces/FormLines';
import { LinesInSight } from '../pieces/LinesInSight';
import { PricedItemSelect } from '../pieces/PricedItemSelect';
import { findRecords } from '../pieces/RecordSelect';
import { BomCostSummary, costText } from './BomCostSummary';
import { type BomFormLine, blankBomLine, bomPriceText, componentLabel, computeBomLineCost, isBomPrice } from './bomForm';
import { itemTypes, type MasterValues } from './masterDataResources';

type BomForm = { lines: BomFormLine[]; outputQty: number | null; parentGroupId?: string };

/**
 * The price on the line is what counts here, even when the item's own reference cost differs from
 * it.
 */
const costOf = (line: BomFormLine) => computeBomLineCost({ requiredQty: line.requiredQty, referenceCost: line.unitPrice });

/** The components of a BOM, with the cost recalculated on each keystroke. */
export function BomLinesEditor(props: { form: FormStore<MasterValues> }) {
  // The compiler does not check BomForm against the master form, because the cast goes through
  // unknown. Renaming lines, outputQty or parentGroupId in the master values would therefore show
  // up only at run time.
  const form = props.form as unknown as FormStore<BomForm>;
  const { lines, outputQty, parentGroupId = '' } = form.values;
  const { add, change, remove } = linesOf(form);
  // Holds the key of the line that asked, not its index, because an index would point to another
  // line once an earlier one is removed.
  const [missing, setMissing] = useState<{ lineKey: string; name: string }>();
  return (
    <>
      <FieldGroup title="子项列表">
        <Box sx={{ display: 'grid', gap: 1.5 }}>
          <LinesInSight height={200}>
            {lines.map((line, index) => (
              <LineCard
                key={line.key}
                line={line}
                number={index + 1}
                onChange={part => change(line.key, part)}
                onRemove={lines.length > 1 ? () => remove(line.key) : undefined}
                onCreate={name => setMissing({ lineKey: line.key, name })}
              />
            ))}
          </LinesInSight>
          <Button variant="text" startIcon={<AddIcon />} onClick={() => add(blankBomLine())} sx={{ justifySelf: 'start' }}>
            添加子项
          </Button>
        </Box>
      </FieldGroup>
      <BomCostSummary lines={lines.map(costOf)} outputQty={outputQty} />
      {missing && (
        <ComponentDialog
          name={missing.name}
          itemGroupId={parentGroupId}
          onCreated={part => change(missing.lineKey, part)}
          onClose={() => setMissing(undefined)}
        />
      )}
    </>
  );
}

interface CardProps {
  line: BomFormLine;
  number: number;
  /**
   * Takes only the fields that changed. Choosing a component sends component and price together,
   * while typing a quantity or price sends that one field and leaves the rest of the line alone.
   */
  onChange(part: Partial<BomFormLine>): void;
  /**
   * Left out while the BOM has a single line, which disables the delete button, so the last line
   * cannot be removed from its card.
   */
  onRemove?(): void;
  onCreate(name: string): void;
}

function LineCard({ line, number, onChange, onRemove, onCreate }: CardProps) {
  // The figures under the inputs come from this result and appear once a component is chosen. A
  // price of 0 is still costed, but it brings up the warning chip because 0 is not positive.
  const cost = costOf(line);
  return (
    <ListPanel role="group" aria-label={`子项 ${number}`} sx={{ display: 'grid', gap: 1.5, p: 1.5, pt: 0.5 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', fontWeight: 600 }}>
        子项 {number}
        <IconButton size="small" aria-label={`删除子项 ${number}`} disabled={!onRemove} onClick={onRemove}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: { sm: 'minmax(0, 1fr) 110px 140px' }, gap: 1.5 }}>
        <PricedItemSelect
          label="子料编码"
          required
          followsSource
          value={line.component}
          labelOf={componentLabel}
          price={line.unitPrice}
          usualPriceOf={component => bomPriceText(component?.record?.referenceCost)}
          onChange={(component, unitPrice) => onChange({ component, unitPrice })}
          creates={onCreate}
          createOptionLabel={name => `新建子料编码「${name}」并完善资料`}
        />
        <NumberField label="组件用量" required value={line.requiredQty || null} onChange={requiredQty => onChange({ requiredQty })} />
        <NumberTextField label="单价" value={line.unitPrice} min={0} maxDecimals={4} onChange={unitPrice => onChange({ unitPrice })} />
      </Box>
      {line.component && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 2, fontSize: fontSizes.caption }}>
          <span>单价 {costText(cost.referenceCost)}</span>
          <span>组件用量 {quantityText(cost.effectiveQty)}</span>
          <b>行成本 {costText(cost.lineCost)}</b>
          {!isPositive(line.unitPrice) && <ToneChip label="请填写单价" tone="warning" />}
        </Box>
      )}
    </ListPanel>
  );
}

/**
 * Both numbers stay as typed text, so that a blank shelf life can be told apart from 0 and the
 * price can be handed to the line exactly as entered.
 */
interface ComponentForm {
  itemType: string;
  baseUnit: string;
  shelfLifeDays: string;
  referenceCost: string;
}

/**
 * Type and unit are the required fields; the format of the two numbers is checked by the dialog's
 * problemsOf instead.
 */
const componentFields: FieldDefinition<ComponentForm>[] = [
  { key: 'itemType', label: '编码类型', type: 'select', required: true, options: itemTypes.options },
  { key: 'baseUnit', label: '单位', required: '请填写单位' },
  { key: 'shelfLifeDays', label: '保质期天数' },
  { key: 'referenceCost', label: '单价' },
];

/** Creates the item that a line names. */
function ComponentDialog(props: { name: string; itemGroupId: string; onCreated(part: Partial<BomFormLine>): void; onClose(): void }) {
  const { name, itemGroupId } = props;
  const save = useSave(
    [],
    async ({ shelfLifeDays, referenceCost, ...form }: ComponentForm) => {
      // A blank shelf life is sent as undefined, since Number('') would turn it into 0. For
      // example, '30' is sent as 30 and '  ' as undefined.
      const numbers = { shelfLifeDays: shelfLifeDays.trim() ? Number(shelfLifeDays) : undefined, referenceCost: Number(referenceCost) };
      // The item has to exist before the line is touched. If this call fails, onCreated is not
      // reached and the line keeps its former component.
      const { item } = await supplyChainApi.createSupplyChainRecordByName('items', name, { ...form, ...numbers, itemGroupId });
      // Searching by name can return other items too, so the new one is picked out by its id. If
      // it is not among the results, the line gets the plain name as its label but still the right
      // id.
      const record = (await findRecords('items', name)).find(({ id }) => id === item.id);
      props.onCreated({ component: { value: item.id, label: record ? componentLabel(record) : name }, unitPrice: referenceCost });
    },
    { success: '子料编码已创建', failure: '子料编码创建失败' },
  );
  return (
    <FormDialog
      title="新建子料编码"
      subtitle={name}
      columns={2}
      start={{ itemType: 'RAW_MATERIAL', baseUnit: '件', shelfLifeDays: '', referenceCost: '0' }}
      fields={componentFields}
      problemsOf={form => [
        !(/^\d*$/.test(form.shelfLifeDays.trim()) && isBomPrice(form.referenceCost)) && ['', '保质期需为非负整数，单价需为非负数'],
      ]}
      onSubmit={save.run}
      onClose={props.onClose}
    />
  );
}
