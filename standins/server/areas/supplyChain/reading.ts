/*
 * Turns uploaded delivery notes, stock-take sheets and a typed note into a draft stock movement.
 * Text gathered from the files goes to a model, with `readByRules` as the fallback that reads
 * tables by column titles and free text by phrases; both yield the same `Read` shape. `toDraft`
 * then matches the lines to known items, turns a count into differences against the stock and
 * lists which fields are still missing.
 */
import type { MovementDraft, StockMovementRecognition, SupplyChainItem } from '../../../../common/api/supplyChain';
import { divide, multiply, sumOf } from '../../../../common/decimal';
import { Refusal, type ServerKit } from '../../kit';
import { askModel, readModelJson } from '../../model';
import { documentText, readStored } from '../../storage';
import { type Books, daysLater, today } from './books';
import { brandNameOf, groupOf } from './masterData';
import { knownItem } from './movements';
import { type CountedLine, differencesOf } from './stockTake';

type Read = Omit<MovementDraft, 'warehouseId' | 'missingFields' | 'lines'> & { warehouseName?: string; lines: CountedLine[] };

/** Reads delivery notes and the user's note. Without a model, only an image's file name is read. */
export async function readDocuments(
  kit: ServerKit,
  books: Books,
  urls: string[],
  note: string,
  signal: AbortSignal,
): Promise<StockMovementRecognition> {
  const files = urls.map(url => readStored(kit, url));
  // A file whose text comes out empty contributes its name without the extension.
  const sourceText = files.map(file => documentText(file) || file.name.replace(/\.\w+$/, '')).join('\n');
  // Sometimes only a sheet's file name says that it holds a stock-take.
  const title = files.some(file => file.name.includes('盘点')) && '盘点表';
  // The title goes first so that it lands above a table, where `readByRules` looks for the words
  // that mark a stock-take.
  const text = [title, sourceText, note].filter(Boolean).join('\n');
  const warehouses = books.master.warehouses.map(warehouse => warehouse.warehouseName);
  const read = await askModel<Read>(
    {
      task: `从出入库单据和说明中读出一张单据，只回答 JSON 对象。字段：direction（IN 或 OUT）、businessDate（YYYY-MM-DD）、warehouseName、reason、lines（数组，每项有 itemName、itemCode、unit、qty、unitCost、batchNo、producedDate、expiryDate、shelfLifeDays）。盘点表的每一项不写 qty，改写 countedQty（实盘数量）和 bookQty（账面数量）。读不到的字段不要写。今天是 ${today()}。仓库：${warehouses.join('、')}。`,
      text,
      images: files
        .filter(file => file.type.startsWith('image/'))
        .map(file => `data:${file.type};base64,${file.content.toString('base64')}`),
      read: readModelJson,
      // The rules work on the text alone; the images go just to the model.
      rules: () => readByRules(text, warehouses),
    },
    signal,
  );
  if (!read.lines?.length) throw new Refusal(422, '没有从单据中读到商品和数量，请换一份更清晰的单据，或在补充说明里写明', 'NOTHING_READ');
  return { draft: toDraft(books, read), sourceText };
}

function toDraft(books: Books, { businessDate, warehouseName, reason, ...read }: Read): MovementDraft {
  // Needs the exact name. An unknown one gives undefined, which is reported as a missing
  // `warehouse` instead of an error.
  const warehouseId = books.master.warehouses.find(warehouse => warehouse.warehouseName === warehouseName)?.id;
  // Handed over as a callback, so the refusal arises when a book quantity has to be looked up.
  // With a single warehouse the name is not needed.
  function stockOf(itemId: string) {
    if (!warehouseId && books.master.warehouses.length > 1)
      throw new Refusal(422, '盘点表没有账面数量，需要与库存比较。请在补充说明里写明盘点的是哪个仓库', 'WAREHOUSE_MISSING');
    const held = books.batches.filter(batch => batch.itemId === itemId && (!warehouseId || batch.warehouseId === warehouseId));
    return sumOf(held, batch => batch.qty);
  }
  const known = read.lines.map(line => matched(books, line));
  // One counted line makes the whole document a stock-take, and `differencesOf` then supplies
  // direction and lines in place of those read.
  const isStockTake = known.some(line => line.countedQty !== undefined);
  const { direction, lines, remark } = isStockTake ? differencesOf(known, stockOf) : { ...read, lines: known };
  // The keys are the names reported as missing when their value is falsy. A quantity of 0
  // therefore counts as missing, whereas a unit cost of 0 is accepted.
  const present = {
    direction: direction === 'IN' || direction === 'OUT',
    businessDate,
    warehouse: warehouseId,
    'lines.itemName': lines.every(line => line.itemName),
    'lines.qty': lines.every(line => line.qty),
    // What a count finds too much of an item is booked at the item's own price.
    'lines.unitCost': direction === 'OUT' || lines.every(line => line.unitCost !== undefined || (isStockTake && line.matched)),
  };
  const missingFields = Object.entries(present).flatMap(([key, value]) => (value ? [] : [key]));
  return { direction: present.direction ? direction : undefined, businessDate, warehouseId, reason, remark, lines, missingFields };
}

/**
 * "¥1,280.50" becomes 1280.5 and "20盒" becomes 20. Text that does not start with a number gives
 * undefined, not 0, so it is treated as not read.
 */
const numberIn = (value: unknown) => {
  const number = Number.parseFloat(String(value).replace(/[¥￥,\s]/g, ''));
  return Number.isFinite(number) ? number : undefined;
};

const numericKeys = ['qty', 'countedQty', 'bookQty', 'unitCost', 'shelfLifeDays'] as const;

/**
 * An item id in the input is dropped; the id comes from the match with the master data.
 */
function matched(books: Books, { itemId: _guessed, ...read }: CountedLine): CountedLine {
  const line = { ...read, ...Object.fromEntries(numericKeys.map(key => [key, numberIn(read[key])])) };
  const squeezed = (name = '') => name.replace(/\s/g, '');
  // A second chance for names that differ just in spacing, such as "龙井 茶" and "龙井茶".
  const item = knownItem(books, line) ?? books.master.items.find(({ itemName }) => squeezed(itemName) === squeezed(line.itemName));
  if (!item) return { ...line, matched: false };
  // Master data replaces the names read, while a shelf life from the document wins over the item's
  // own. An item shelf life of 0 becomes undefined.
  return {
    ...inStockUnit(line, item),
    itemId: item.id,
    itemCode: item.itemCode,
    itemName: item.itemName,
    brandName: brandNameOf(books, item.brandId),
    groupName: groupOf(books, item.itemGroupId)?.groupName,
    shelfLifeDays: line.shelfLifeDays ?? (item.shelfLifeDays || undefined),
    matched: true,
  };
}

/** A count that will be compared with the stock is converted to the item's own unit; other lines keep the unit they were written in. */
function inStockUnit(line: CountedLine, { baseUnit, unitConversions }: SupplyChainItem): CountedLine {
  const conversion = unitConversions.find(({ fromUnit, toUnit }) => fromUnit === line.unit && toUnit === baseUnit);
  // With a book quantity on the sheet, both figures share the written unit, so their difference
  // needs no conversion.
  if (!conversion || line.countedQty === undefined || line.bookQty !== undefined) return { ...line, unit: line.unit || baseUnit };
  // 3 箱 at 12 per 箱 with a cost of 120 become 36 at 10: the quantity is multiplied and the cost
  // divided, which keeps the value.
  const { conversionRate: size } = conversion;
  return {
    ...line,
    unit: baseUnit,
    countedQty: Number(multiply(line.countedQty, size)),
    unitCost: line.unitCost && Number(divide(line.unitCost, size)),
  };
}

/** A table with a row of titles is read by its columns; any other text by phrases such as "龙井 20 盒 单价 68". */
export function readByRules(text: string, warehouses: string[]): Read {
  const rows = text.split(/\r?\n/);
  const table = tableLines(rows);
  // Table rows are left out so that an outbound word or a production date inside them does not
  // settle the direction or the business date.
  const heading = table ? rows.filter(row => !table.rows.includes(row)).join('\n') : text;
  const inbound = /入库|送货|到货|进货|收货|送来|收到|收的/.test(text) ? 'IN' : undefined;
  const direction = /出库|发货|领用|报损/.test(heading) ? 'OUT' : inbound;
  // A table without usable lines gives an empty list, which `??` keeps, so its text is not tried
  // as phrases.
  const lines = table?.lines ?? phraseLines(text);
  // A sheet with a mere quantity column is still a count if its heading says so; the quantities
  // are then moved to `countedQty`.
  const isPlainCount = !lines.some(line => line.countedQty) && (/盘点[表单]/.test(heading) || (!direction && heading.includes('盘点')));
  return {
    direction,
    businessDate: dateIn(heading) ?? relativeDay(heading),
    warehouseName: warehouses.find(name => text.includes(name)),
    lines: isPlainCount ? lines.map(({ qty, ...line }) => ({ ...line, countedQty: qty })) : lines,
  };
}

/**
 * The first matching pattern wins, so order matters: 商品编码 must meet `itemCode` before `itemName`,
 * and 账面数量 must meet `bookQty` before `qty`. The lookaheads keep amount and difference columns
 * from passing as quantities.
 */
const columnTitles: [keyof CountedLine, RegExp][] = [
  ['itemCode', /编码|货号|条码/],
  ['brandName', /品牌/],
  ['groupName', /分组|分类/],
  ['itemName', /商品|品名|货品|名称|物料/],
  ['unitCost', /单价|进价/],
  ['countedQty', /^(?!.*金额).*(?:实盘|实存|盘点数)/],
  ['bookQty', /^(?!.*金额).*(?:账面|账存|系统)/],
  ['qty', /^(?!.*(?:盘盈|盘亏|盈亏|差异)).*数量/],
  ['unit', /单位/],
  ['batchNo', /批次|批号/],
  ['producedDate', /生产日期/],
  ['expiryDate', /到期|有效期至/],
  ['shelfLifeDays', /保质期/],
];

/**
 * The added comma ends the last cell. Quoted cells may hold separators: `龙井,"1,200",盒` gives three
 * cells. Empty cells are kept so that positions match the titles.
 */
const cellsOf = (row: string) =>
  [...`${row},`.matchAll(/(?:"((?:[^"]|"")*)"|([^,\t|]*))[,\t|]/g)].map(([, quoted, plain]) => (quoted ?? plain).trim());

function tableLines(rows: string[]): { rows: string[]; lines: CountedLine[] } | undefined {
  const keysOf = (row: string) => cellsOf(row).map(title => columnTitles.find(([, pattern]) => pattern.test(title))?.[0]);
  const start = rows.findIndex(row => {
    const keys = keysOf(row);
    return keys.includes('itemName') && (keys.includes('qty') || keys.includes('countedQty'));
  });
  if (start < 0) return undefined;
  const keys = keysOf(rows[start]);
  // Repeated title rows and rows with too few cells, such as a signature line, are not part of the
  // table.
  const body = rows.slice(start + 1).filter(row => row !== rows[start] && cellsOf(row).length >= keys.length);
  const lines = body.map((row): CountedLine => {
    const cells = cellsOf(row);
    return Object.fromEntries(
      keys.flatMap((key, at) => (key && cells[at] ? [[key, key.endsWith('Date') ? dateIn(cells[at]) : cells[at]]] : [])),
    );
  });
  // Total rows are dropped from the lines but stay in `rows`, which keeps them out of the heading
  // too.
  return { rows: body, lines: lines.filter(line => line.itemName && !/^(合计|小计|总计)/.test(line.itemName)) };
}

function phraseLines(text: string): CountedLine[] {
  // A comma before 单价 or 每 does not split, which keeps a price with its item.
  return text.split(/[\n；;。、]|[，,](?!\s*(?:单价|每))/).flatMap(phrase => {
    // The lookbehind stops the greedy name from swallowing the "1." of "1.5 kg" and reading 5.
    const [, name, qty, unit] = /^(.*\D)(?<![.])(\d+(?:\.\d+)?)\s*(千克|公斤|kg|[件箱盒袋包瓶罐个只套斤张])/i.exec(phrase) ?? [];
    // Text up to the last verb or colon is cut from the name: "收到龙井 20 盒，单价 68" yields 龙井, 20, 盒
    // and 68.
    const itemName = name?.replace(/^.*(?:入库|出库|送来|到货|进货|发货|收到|领用|报损|[：:])了?/, '').trim();
    return itemName
      ? [{ itemName, qty: Number(qty), unit, unitCost: numberIn(/(?:单价|每\D{1,2})\s*[¥￥]?([\d.]+)/.exec(phrase)?.[1]) }]
      : [];
  });
}

function dateIn(text: string): string | undefined {
  const [, year, month, day] = /(\d{4})[-年/.](\d{1,2})[-月/.](\d{1,2})/.exec(text) ?? [];
  return year && `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
}

function relativeDay(text: string): string | undefined {
  // The position in the list is the number of days ago: 昨天 is at 1 and gives today minus one.
  const daysAgo = ['今天', '昨天', '前天'].findIndex(word => text.includes(word));
  return daysAgo < 0 ? undefined : daysLater(today(), -daysAgo);
}
