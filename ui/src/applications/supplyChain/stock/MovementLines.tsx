/*
 * Draws the editable lines of a stock document, as a grid that acts as a table on wide windows and
 * as cards on narrow ones. `fieldsOf` builds the fields and their updates once for both layouts,
 * and the row or card decides where they go and how they are labelled. Updates run through
 * `setLines` and replace just the line with the same `localId`. The other line objects stay the
 * same, so the memoized rows and cards skip their rendering; this needs `setLines`, `options` and
 * `known` to stay the same objects too.
 */
import { memo, type ReactNode, useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import type { SupplyChainItem, SupplyChainOptions } from '../../../api/supplyChain';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  DeleteIcon,
  fontSizes,
  IconButton,
  NumberField,
  panelRadius,
  SearchSelect,
  semanticTones,
  sidewaysBar,
  TextField,
  ToneChip,
  Tooltip,
  uiColors,
  useMediaQuery,
} from '../../../kit';
import { moneyText } from '../pieces/cellTexts';
import { LinesInSight } from '../pieces/LinesInSight';
import { withEmpty } from '../pieces/supplyData';
import { type ChangeLine, ItemChooser } from './ItemChooser';
import {
  amountOf,
  applyShelfLifeDates,
  datedLine,
  newLine,
  priceOf,
  type StockMovementLine,
  setUnit,
  shelfDaysOf,
  unitNote,
} from './movementLine';

interface Shared {
  inbound: boolean;
  today: string;
  options: SupplyChainOptions;
  /** Must be a stable function, so that a keystroke re-renders only its own line. */
  setLines(next: (lines: StockMovementLine[]) => StockMovementLine[]): void;
}
/**
 * `number` is the position counted from 1, so it shifts when an earlier line is removed; `localId`
 * is what identifies a line.
 */
type LineProps = Shared & { line: StockMovementLine; number: number; known: Map<string, SupplyChainItem> };

const newProduct = '新商品，提交后自动建档';
/**
 * The titles must keep the order of the cells in `LineRow` and match the number of columns in
 * `matrixLook`: nine for inbound, four for outbound.
 */
const inboundTitles = ['#', '商品', '数量', '单位', '单价', '生产日期', '保质期', '金额', '操作'];
const outboundTitles = ['#', '商品', '数量', '操作'];

// In a real table each keystroke would lay out every line. Here each row is a grid, and off-screen rows are skipped.
const skipped = (height: number) => ({ contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` });
/**
 * Estimated heights in pixels, given both to `LinesInSight` and to the CSS that skips off-screen
 * lines. With `auto` the browser replaces the estimate by the real height once it has drawn a
 * line.
 */
const [rowHeight, cardHeight] = [52, 300];
/**
 * The inbound minimum follows from the columns: their smallest widths add up to 714px, eight gaps
 * of 5px make 754px, and padding of 8px on both sides makes 770px. A narrower box scrolls
 * sideways. A changed column width needs a new minimum.
 */
const matrixLook = (inbound: boolean) => ({
  overflowX: 'auto',
  ...sidewaysBar,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  '& [role=rowgroup]': { px: 1, py: 0.75 },
  '& > *': { minWidth: inbound ? 770 : 0 },
  '& [data-viewport-deferred]': { ...skipped(rowHeight), borderTop: `1px solid ${uiColors.border}` },
  '& [role=row]': {
    display: 'grid',
    gridTemplateColumns: inbound ? '28px minmax(128px, 1fr) 68px 52px 78px 128px 56px 104px 72px' : '28px minmax(0, 1fr) 140px 40px',
    gap: '5px',
    alignItems: 'start',
  },
  '& [role=row] input': { textOverflow: 'ellipsis' },
  '& [role=row] .MuiInputBase-input:not(.MuiAutocomplete-input)': { pl: 1, pr: 0.5 },
  '& [data-plain]': { display: 'flex', alignItems: 'center', minHeight: 38, overflowWrap: 'anywhere' },
});

/** The lines of a document: a table on wide windows, cards on narrow ones. */
export function MovementLines({ lines, ...shared }: Shared & { lines: StockMovementLine[] }) {
  // `noSsr` gives the real answer on the first render, so a narrow window does not draw the table
  // first.
  const wide = useMediaQuery(theme => theme.breakpoints.up('lg'), { noSsr: true });
  // One map for the life of the component, shared by its lines. `ItemChooser` adds to it in place,
  // which triggers no render and keeps the prop equal for `memo`.
  const [known] = useState(() => new Map<string, SupplyChainItem>());
  // Crossing the breakpoint changes the component type, so the lines are mounted anew and their
  // opened details fold up. The values are kept, since they live in `lines`.
  const Line = wide ? LineRow : LineCard;
  const drawn = (
    <LinesInSight height={wide ? rowHeight : cardHeight}>
      {lines.map((line, index) => (
        <Line key={line.localId} {...shared} line={line} number={index + 1} known={known} />
      ))}
    </LinesInSight>
  );
  if (!wide) return <Box sx={{ display: 'grid', gap: 1.5, '& > *': skipped(cardHeight) }}>{drawn}</Box>;
  return (
    <Box role="table" aria-label="商品明细" data-stock-entry-matrix="" sx={matrixLook(shared.inbound)}>
      <Box role="rowgroup" sx={{ fontSize: fontSizes.caption, color: uiColors.muted, backgroundColor: uiColors.canvas }}>
        <Box role="row">
          {(shared.inbound ? inboundTitles : outboundTitles).map(title => (
            <Box key={title} role="columnheader">
              {title}
            </Box>
          ))}
        </Box>
      </Box>
      {drawn}
    </Box>
  );
}

/**
 * What a layout adds to a field. Rows rely on the column titles and mostly pass a placeholder,
 * while cards pass a visible label.
 */
interface Look {
  /** Without it the field has only an accessible name. */
  label?: string;
  placeholder?: string;
  helperText?: string;
}

/** The fields of a line, which the row and the card lay out in their own ways. */
function fieldsOf({ today, inbound, known, options, setLines, ...props }: LineProps) {
  // The dated line is for display. Updates do not start from it but from the stored line that
  // `setLines` hands over.
  const line = datedLine(props.line, today);
  // Works on the line as it is when the update runs. A search that ends late therefore keeps a
  // quantity typed in the meantime, and changes nothing if its line has been removed.
  const change: ChangeLine = next => setLines(lines => lines.map(other => (other.localId === line.localId ? next(other) : other)));
  const set = (part: Partial<StockMovementLine>) => change(now => ({ ...now, ...part }));
  // Puts in the new value and also names the edited field, so that `applyShelfLifeDates` knows
  // which of the production date, shelf life and expiry date the user has just set.
  const setDated = (key: Parameters<typeof applyShelfLifeDates>[1]) => (value: string | number | null) =>
    change(now => applyShelfLifeDates({ ...now, [key]: value }, key));

  // Returns a function that still waits for the look. Without a `take` of its own, the field just
  // stores the typed text under `key`.
  const text =
    (key: 'unit' | 'batchNo' | 'itemCode', name: string, take = (value: string) => set({ [key]: value })) =>
    (look: Look) => (
      <TextField
        {...look}
        fullWidth
        error={key === 'unit' && unitNote(line)?.unknown}
        value={line[key]}
        onChange={({ target }) => take(target.value)}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { 'aria-label': name } }}
      />
    );
  const date = (key: 'producedDate' | 'expiryDate', name: string) => (look: Look) => (
    <BeijingDateTimePicker {...look} mode="date" ariaLabel={name} fullWidth alwaysShrinkLabel value={line[key]} onChange={setDated(key)} />
  );
  // Adds the line's own name to the choices, so a name that is not in the options can still be
  // shown: A and B with C on the line give A, B and C, and a repeated name appears once. Creating
  // a name sends nothing from here; it is just set on the line.
  const named = (key: 'brandName' | 'groupName', label: string, names: string[]) => (
    <SearchSelect
      label={label}
      value={line[key]}
      options={withEmpty('不选择', [...new Set([...names, line[key]])].filter(Boolean).map(toChoice))}
      onChange={name => set({ [key]: name })}
      onCreate={async name => toChoice(name)}
      createOptionLabel={name => `新建${label}「${name}」`}
    />
  );

  // Most entries are functions that the layouts call with their look, while `remove` and
  // `expiryNote` are ready to place. Removing the last remaining line puts a new one in its stead,
  // so the user still has a line to fill in.
  return {
    item: (look: Look & { placeholder: string }) => <ItemChooser {...look} line={line} inbound={inbound} known={known} change={change} />,
    // A blank quantity is marked as an error as well as zero and negative ones.
    qty: (look: Look) => (
      <NumberField {...look} aria-label="数量" required error={!isPositive(line.qty)} value={line.qty} onChange={qty => set({ qty })} />
    ),
    // The price from `priceOf` appears as a placeholder, so it is not stored as a `unitCost` that
    // the user entered. The look's own placeholder is used just when there is no such price.
    unitCost: (look: Look) => (
      <NumberField
        {...look}
        placeholder={String(priceOf(line) ?? look.placeholder ?? '')}
        aria-label="单价"
        value={line.unitCost}
        onChange={unitCost => set({ unitCost })}
      />
    ),
    shelfLife: (look: Look) => (
      <NumberField {...look} aria-label="保质期" value={line.shelfLifeDays} onChange={setDated('shelfLifeDays')} />
    ),
    unit: text('unit', '单位', unit => change(now => setUnit(now, unit))),
    // A typed code identifies the item, so the picked one is dropped.
    code: text('itemCode', '商品编码', itemCode => set({ itemCode, itemId: undefined, item: undefined })),
    batch: text('batchNo', '批次号'),
    produced: date('producedDate', '生产日期'),
    expiry: date('expiryDate', '到期日期'),
    brand: () =>
      named(
        'brandName',
        '品牌',
        options.brands.map(brand => brand.name),
      ),
    group: () =>
      named(
        'groupName',
        '商品分组',
        options.groups.map(group => group.groupName),
      ),
    expiryNote: shelfDaysOf(line) > 0 && line.expiryDate ? `到期 ${line.expiryDate}` : undefined,
    remove: (
      <Tooltip title="删除该明细">
        <IconButton
          size="small"
          onClick={() => setLines(lines => (lines.length > 1 ? lines.filter(other => other.localId !== line.localId) : [newLine()]))}
        >
          <DeleteIcon fontSize="small" />
        </IconButton>
      </Tooltip>
    ),
  };
}

const toChoice = (name: string) => ({ value: name, label: name });

/**
 * `plain` marks cells that hold text or buttons. The style for `data-plain` gives them a minimum
 * height of 38px and centres them, in line with the input fields beside them.
 */
const Cell = ({ plain, children }: { plain?: boolean; children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: the rows are grids, not parts of one table element
  <div role="cell" data-plain={plain ? '' : undefined}>
    {children}
  </div>
);

const LineRow = memo((props: LineProps) => {
  const { line, number, inbound } = props;
  const [more, setMore] = useState(false);
  const field = fieldsOf(props);
  // The comparison with false matters: a line whose `matched` is not set is not announced as a new
  // product. Outbound lines get their note once an item is chosen.
  const itemNote = inbound ? line.matched === false && newProduct : line.itemId && '按最早入库批次依次扣减';
  // A row can show both notes at once, joined by a semicolon; with neither, the helper text is
  // left out.
  const notes = [itemNote, unitNote(line)?.text].filter(Boolean).join('；');
  // The folded-out fields are indented by 33px, the 28px number column plus the 5px gap, so they
  // begin below the item. They belong to the same row group, but not to the grid of nine columns.
  return (
    <Box role="rowgroup">
      <Box role="row">
        <Cell plain>{number}</Cell>
        <Cell>{field.item({ placeholder: '搜索商品或扫码', helperText: notes || undefined })}</Cell>
        <Cell>{field.qty({})}</Cell>
        {inbound && (
          <>
            <Cell>{field.unit({ placeholder: '件' })}</Cell>
            <Cell>{field.unitCost({ placeholder: '0.00' })}</Cell>
            <Cell>{field.produced({})}</Cell>
            <Cell>{field.shelfLife({ placeholder: '天' })}</Cell>
            <Cell plain>{moneyText(amountOf(line))}</Cell>
          </>
        )}
        <Cell plain>
          {inbound && (
            <Button variant="text" aria-expanded={more} onClick={() => setMore(!more)} sx={{ minWidth: 0, px: 0.5, flexShrink: 0 }}>
              {more ? '收起' : '更多'}
            </Button>
          )}
          {field.remove}
        </Cell>
      </Box>
      {inbound && more && (
        <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(5, minmax(0, 1fr))', gap: 1, pt: 2, pl: '33px' }}>
          {field.code({ label: '商品编码', placeholder: '自动生成' })}
          {field.brand()}
          {field.group()}
          {field.batch({ label: '批次号', placeholder: '自动生成' })}
          {field.expiry({ label: '到期日期', helperText: field.expiryNote ?? '效期信息可不填' })}
        </Box>
      )}
    </Box>
  );
});

/**
 * Gives a card a single hint, in order of urgency: a unit note wins over the outbound text, the
 * new product and the shelf life. The unit field is folded away on a card, so its note has to
 * appear here to be seen.
 */
function cardItemHint({ line, inbound }: LineProps): string | undefined {
  const unit = unitNote(line);
  if (unit) return unit.text;
  if (!inbound) return '系统按最早入库批次依次扣减库存';
  if (line.matched === false) return '档案里还没有这个商品，提交后会自动建档';
  // Without a shelf life of more than 0 days there is no hint.
  return shelfDaysOf(line) > 0 ? `已带出档案保质期 ${shelfDaysOf(line)} 天` : undefined;
}

const pairs = { display: 'grid', gridTemplateColumns: 'repeat(2, minmax(0, 1fr))', gap: 2 };

/**
 * Holds the same fields as `LineRow` in another order: the unit moves into the folded part, and
 * the amount stands in the header once it is positive.
 */
const LineCard = memo((props: LineProps) => {
  const { line, number, inbound } = props;
  const [more, setMore] = useState(false);
  const field = fieldsOf(props);
  // The border keeps the warning colour until the quantity is positive, so an unfinished card
  // stands out while scrolling.
  const border = isPositive(line.qty) ? uiColors.border : semanticTones.warning.border;
  return (
    <Box
      role="group"
      aria-label={`明细 ${number}`}
      sx={{
        display: 'grid',
        gap: 2,
        p: 1.5,
        border: `1px solid ${border}`,
        borderRadius: panelRadius,
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <b>明细 {number}</b>
        {inbound && line.matched === false && <ToneChip label={newProduct} tone="warning" />}
        <Box sx={{ ml: 'auto' }}>{inbound && isPositive(amountOf(line)) && moneyText(amountOf(line))}</Box>
        {field.remove}
      </Box>
      {field.item({
        label: '商品',
        placeholder: inbound ? '搜索商品名称、编码或品牌' : '搜索并选择已有商品',
        helperText: cardItemHint(props),
      })}
      <Box sx={pairs}>
        {field.qty({ label: '数量' })}
        {inbound && field.unitCost({ label: '单价' })}
        {inbound && field.produced({ label: '生产日期' })}
        {inbound && field.shelfLife({ label: '保质期（天）', helperText: field.expiryNote })}
      </Box>
      {inbound && (
        <Button variant="text" aria-expanded={more} onClick={() => setMore(!more)} sx={{ justifySelf: 'start' }}>
          {more ? '收起更多信息' : '更多信息（编码、品牌、批次、到期日期）'}
        </Button>
      )}
      {inbound && more && (
        <Box sx={pairs}>
          {field.code({ label: '商品编码', placeholder: '留空由系统生成' })}
          {field.brand()}
          {field.group()}
          {field.unit({ label: '单位', placeholder: '件' })}
          {field.batch({ label: '批次号', placeholder: '留空自动生成', helperText: '格式为日期 + 6 位序号，每日重新计数' })}
          {field.expiry({ label: '到期日期', helperText: '填了保质期时自动算出，也可手动覆盖' })}
        </Box>
      )}
    </Box>
  );
});
