/*
 * Records one inbound or outbound stock document and posts it. What the user typed or the AI
 * recognised sits in one state object, and a copy with defaults filled in is derived from it on
 * each render; the fields, the totals, the check for missing entries and the payload read that
 * copy, while edits go back to the raw state. A recognition answer replaces the whole form, and a
 * successful post resets it for the next document. The reading dialog and the page share one
 * message and one reading state.
 */
import { type Ref, useCallback, useEffect, useRef, useState } from 'react';
import { sumOf } from '../../../../../common/decimal';
import { type MovementPayload, type StockMovementRecognition, supplyChainApi } from '../../../api/supplyChain';
import {
  AddIcon,
  AiEntryCard,
  BeijingDateTimePicker,
  Box,
  Button,
  enterFirstField,
  FormFooter,
  failingWith,
  fontSizes,
  ModulePage,
  NoticeAlert,
  PersonnelPanel,
  panelRadius,
  SearchSelect,
  statusTones,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
  uiColors,
  useChanges,
  useSave,
  useToday,
  useUnsavedEdits,
} from '../../../kit';
import { InboundIcon, OutboundIcon } from '../icons';
import { moneyText, quantityText } from '../pieces/cellTexts';
import { useSupplyOptions, warehouseChoice, withEmpty } from '../pieces/supplyData';
import { MovementLines } from './MovementLines';
import {
  directions,
  fromDraft,
  type MovementForm,
  missingFieldLabel,
  missingIn,
  newMovementForm,
  onlyWarehouse,
  postedText,
  toMovementPayload,
} from './movementForm';
import { amountOf, newLine, type StockMovementLine } from './movementLine';
import { DocumentCatcher, ReadingDialog } from './ReadingDialog';
import { type Message, useDocumentReading } from './useDocumentReading';

/**
 * `minmax(0, 1fr)` lets the column become narrower than its content, so a wide child cannot
 * stretch the page.
 */
const stacked = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 };

/** Enters one stock movement document at a time, typed in or recognised by the AI from uploads. */
export function StockMovementEntry() {
  const references = useSupplyOptions();
  const [entered, setForm] = useState(() => newMovementForm());
  const today = useToday();
  // Defaults are applied here and not stored, so they follow `today` and the warehouse list when
  // these change, and do not count as edits. `??` replaces only undefined: an empty date stays
  // empty, and an empty warehouse id stays the default warehouse. With two active warehouses the
  // id becomes empty; until the list has loaded it is undefined, and `missingIn` still asks for a
  // warehouse.
  const form = {
    ...entered,
    businessDate: entered.businessDate ?? today,
    warehouseId: entered.warehouseId ?? onlyWarehouse(references.loaded?.warehouses),
  };
  // Compares the raw state, not `form`, so a default that arrives late does not mark the page as
  // changed.
  const { changed, settle } = useChanges(entered);
  // The key is new for each answer, so ReadingResult mounts afresh and a source text opened for
  // the previous document is collapsed again.
  const [recognition, setRecognition] = useState<StockMovementRecognition & { key: string }>();
  const [message, setMessage] = useState<Message>();
  // The answer overwrites everything entered so far. A draft without a date gives an empty string
  // and not undefined, so today is not filled in silently: an inbound document then reports the
  // date as missing.
  const reading = useDocumentReading(setMessage, answer => {
    setForm(fromDraft(answer.draft, answer.items));
    setRecognition({ ...answer, key: crypto.randomUUID() });
  });
  // Uploads and the note are not part of the form but would be lost just the same, so they count
  // as unsaved work too.
  const isFilled = changed || reading.attachments.length > 0 || !!reading.note;
  const discard = useUnsavedEdits(isFilled && { message: '填写的内容还没有提交，放弃后会丢失。' }, { staysOpen: true });
  // With `report: 'caller'` a failure comes back in the outcome, and `post` puts it into the
  // page's message.
  const posting = useSave(
    'supply-chain-options',
    (payload: MovementPayload, call) => supplyChainApi.createStockMovementDocument(payload, call.requestKey),
    { report: 'caller', failure: '出入库保存失败' },
  );

  const panel = useRef<HTMLDivElement>(null);
  const inbound = useRef<HTMLButtonElement>(null);
  // An object and not a bare direction: each post sets a new one, so the effect runs again even
  // after two documents of the same direction.
  const [posted, setPosted] = useState<Pick<MovementForm, 'direction'>>();
  useEffect(() => {
    // The direction is 入库 again: an outbound document that is typed at once would otherwise be recorded as an inbound one. A second Enter, meant for
    // the last document, changes nothing on the pressed button.
    if (posted) enterFirstField(panel.current, posted.direction === 'OUT' ? inbound.current : undefined);
  }, [posted]);

  // Merges into the raw state. Spreading `form` here instead would freeze the current defaults as
  // if the user had chosen them.
  const set = (part: Partial<MovementForm>) => setForm(old => ({ ...old, ...part }));
  // Works on the latest state through the updater function, which is why it needs no dependencies
  // and keeps its identity between renders.
  const setLines = useCallback(
    (next: (lines: StockMovementLine[]) => StockMovementLine[]) => setForm(old => ({ ...old, lines: next(old.lines) })),
    [],
  );
  // Keeps the warehouse for the next document but drops the date, which falls back to today. The
  // raw id is passed, so a warehouse that was never chosen stays undefined. The state and the new
  // baseline must be the same form, or the empty page would count as changed.
  function reset() {
    const next = newMovementForm(entered.warehouseId);
    setForm(next);
    settle(next);
    setRecognition(undefined);
    reading.clear();
  }
  // On failure the form is left as it was, so the user can correct it and submit again. An outcome
  // that is not ok but carries no error shows nothing.
  async function post() {
    setMessage(undefined);
    const outcome = await posting.run(toMovementPayload(form, today));
    if (!outcome.ok) return outcome.error && setMessage({ severity: 'error', text: outcome.error });
    setMessage({ severity: 'success', text: postedText(form.direction, outcome.value) });
    reset();
    // `form` is still the one from the render in which the button was pressed, so this is the
    // direction just posted although `reset` has already switched the state back to inbound.
    setPosted({ direction: form.direction });
  }

  // Blocks resetting and submitting during uploads, recognition and posting. The fields themselves
  // are inert only while posting.
  const busy = reading.busy || posting.busy;
  const missing = missingIn(form);
  // The key makes a different text mount a new notice, and mounting is what calls the ref and
  // scrolls. `scrollIntoSight` is the same function on each render, so typing does not scroll the
  // page again.
  const shownMessage = message && (
    <NoticeAlert
      key={message.text}
      ref={scrollIntoSight}
      colorMode="semantic"
      severity={message.severity}
      closeText="关闭"
      onClose={() => setMessage(undefined)}
    >
      {message.text}
    </NoticeAlert>
  );
  // The catcher and the message each have one place at a time. While the dialog is open it has its
  // own catcher and shows errors itself; messages that are not errors stay on the page.
  return (
    <ModulePage title="记出入库" description="选择出入库方向，从商品开始逐条录入数量、金额与效期。有单据时可交给 AI 识别后核对。">
      {!reading.open && <DocumentCatcher reading={reading} />}
      <Box sx={stacked}>
        <AiEntryCard
          area="supply-chain"
          title="AI 识别出入库单据"
          text="上传送货单、出库单、盘点表或 Excel，自动生成商品明细并回填数量。"
          button={reading.busy ? 'AI 识别中…' : '上传单据识别'}
          busy={busy}
          onOpen={() => {
            // Without this, an error left over from an earlier attempt would reappear inside the
            // dialog just opened.
            setMessage(undefined);
            reading.setOpen(true);
          }}
        />
        {!(reading.open && message?.severity === 'error') && shownMessage}
        <PersonnelPanel ref={panel} style={stacked}>
          <Box inert={posting.busy} sx={stacked}>
            <DirectionAndTotals form={form} set={set} inbound={inbound} />
            {recognition && <ReadingResult key={recognition.key} recognition={recognition} />}
            <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: -1 }}>
              <Typography component="h3" sx={{ fontWeight: 600 }}>
                商品明细
              </Typography>
              <Button variant="text" startIcon={<AddIcon />} onClick={() => setLines(lines => [...lines, newLine()])}>
                添加明细
              </Button>
            </Box>
            <MovementLines
              lines={form.lines}
              inbound={form.direction === 'IN'}
              today={today}
              options={references.options}
              setLines={setLines}
            />
            <HeadFields form={form} set={set} references={references} />
          </Box>
          <FormFooter issues={missing}>
            <Button variant="text" color="inherit" disabled={busy} onClick={() => discard(reset)}>
              重置
            </Button>
            <Button variant="contained" disabled={busy || missing.length > 0} onClick={post}>
              {posting.busy ? '提交中…' : '确认并提交'}
            </Button>
          </FormFooter>
        </PersonnelPanel>
      </Box>
      {reading.open && <ReadingDialog reading={reading} message={message?.severity === 'error' && shownMessage} />}
    </ModulePage>
  );
}

/** Scrolls into view, because on a long document the submit button is far below this message. */
function scrollIntoSight(element: HTMLElement | null): void {
  // React may call the ref with null when the notice goes away. `nearest` does not move a notice
  // that is already fully visible.
  element?.scrollIntoView({ block: 'nearest' });
}

/**
 * `form` has the defaults filled in; `set` takes only the fields that change.
 */
interface FormProps {
  form: MovementForm;
  set(part: Partial<MovementForm>): void;
}

/**
 * Pressing the selected button again yields null, and the guard in `onChange` ignores it, so a
 * direction is always selected. The count includes blank lines: a new form shows one line,
 * although blank lines are not posted.
 */
function DirectionAndTotals({ form: { direction, lines }, set, inbound }: FormProps & { inbound: Ref<HTMLButtonElement> }) {
  const { label, hint, tone } = directions[direction];
  const { color, background } = statusTones[tone];
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
      <div>
        <ToggleButtonGroup
          exclusive
          size="small"
          aria-label="出入库方向"
          value={direction}
          onChange={(_, next) => next && set({ direction: next })}
          sx={{ '& button': { gap: 0.5, px: 2.5 }, '&& button.Mui-selected': { color, backgroundColor: background } }}
        >
          <ToggleButton ref={inbound} value="IN">
            <InboundIcon fontSize="small" />
            入库
          </ToggleButton>
          <ToggleButton value="OUT">
            <OutboundIcon fontSize="small" />
            出库
          </ToggleButton>
        </ToggleButtonGroup>
        <Typography component="p" variant="caption" color="textSecondary" sx={{ mt: 0.5 }}>
          {label} · {hint}
        </Typography>
      </div>
      <Typography color="textSecondary">
        <Box component="b" sx={{ mr: 0.5, fontSize: fontSizes.metric, color }}>
          {quantityText(sumOf(lines, line => line.qty))}
        </Box>
        件 · {lines.length} 条明细 · 合计 {moneyText(sumOf(lines, amountOf))}
      </Typography>
    </Box>
  );
}

/** Shows an empty field, unlike the empty value, which is the default warehouse. */
const notChosen = 'not-chosen';

/**
 * Only an inbound document demands a date; for an outbound one the field is neither required nor
 * marked as an error.
 */
function HeadFields({ form, set, references }: FormProps & { references: ReturnType<typeof useSupplyOptions> }) {
  const inbound = form.direction === 'IN';
  const dateLabel = `${directions[form.direction].label}日期`;
  const dateMissing = inbound && !form.businessDate;
  // A chosen warehouse that is no longer active stays in the list, so that the field can still
  // show its name.
  const warehouses = references.options.warehouses.filter(({ id, status }) => status === 'ACTIVE' || id === form.warehouseId);

  // The options are renewed before the new id is returned, so the list has been refreshed by the
  // time the id is selected.
  async function createWarehouse(name: string) {
    const { item } = await supplyChainApi.createSupplyChainRecordByName('warehouses', name);
    await references.renew();
    return { value: item.id, label: name };
  }

  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: '160px minmax(0, 1fr) minmax(0, 1fr)' }, gap: 2, pt: 1 }}>
      <BeijingDateTimePicker
        mode="date"
        label={dateLabel}
        alwaysShrinkLabel
        required={inbound}
        error={dateMissing}
        helperText={dateMissing ? `请选择${dateLabel}` : undefined}
        value={form.businessDate ?? ''}
        onChange={businessDate => set({ businessDate })}
      />
      <SearchSelect
        label="仓库"
        clearable={false}
        value={form.warehouseId ?? notChosen}
        options={withEmpty('默认仓库（不存在时自动创建）', warehouses.map(warehouseChoice))}
        onChange={warehouseId => set({ warehouseId })}
        onCreate={name => createWarehouse(name).catch(failingWith('新建仓库失败'))}
      />
      <TextField
        label="备注"
        placeholder={inbound ? '采购到货 / 退货入库' : '销售发货 / 领用 / 报损'}
        value={form.remark}
        onChange={event => set({ remark: event.target.value })}
        slotProps={{ inputLabel: { shrink: true } }}
      />
    </Box>
  );
}

/**
 * Field keys without a known label are shown as they are, so an unexpected key from the
 * recognition still reaches the user.
 */
function ReadingResult({ recognition: { draft, sourceText } }: { recognition: StockMovementRecognition }) {
  const [shown, setShown] = useState(false);
  return (
    <>
      {!!draft.missingFields?.length && (
        <NoticeAlert severity="warning" colorMode="semantic">
          以下内容 AI 未能识别完整，请确认后提交：{draft.missingFields.map(missingFieldLabel).join('、')}
        </NoticeAlert>
      )}
      {sourceText && (
        <div>
          <Button variant="text" aria-expanded={shown} onClick={() => setShown(!shown)}>
            {shown ? '收起识别原文' : '查看 AI 读取到的单据原文'}
          </Button>
          {shown && (
            <Box
              tabIndex={0}
              sx={{
                maxHeight: 220,
                overflow: 'auto',
                p: 1.5,
                whiteSpace: 'pre-wrap',
                borderRadius: panelRadius,
                backgroundColor: uiColors.canvas,
              }}
            >
              {sourceText}
            </Box>
          )}
        </div>
      )}
    </>
  );
}
