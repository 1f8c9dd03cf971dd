/*
 * Shows one bookkeeping draft as a controlled form. Field values come from `draft`, and each edit
 * leaves as a partial change through `onChange`, to return with the next render. Locally kept are
 * only whether the extra section is open and the raw text of the amount. The list of missing
 * fields is derived on every render and holds back both the confirm button and the keyboard
 * shortcut. With more than one entry in total, the card also shows its position and offers
 * skipping.
 */
import { useEffect, useRef, useState } from 'react';
import type { BookkeepingEntryDraft, BookkeepingOptions } from '../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  ButtonBase,
  brandColor,
  type Choice,
  Collapse,
  cleanTokens,
  type FileIntake,
  FileTiles,
  FormFooter,
  InputAdornment,
  PersonnelPanel,
  radii,
  SearchSelect,
  selectOnEntry,
  TextField,
  Typography,
  UnifiedTextField,
  uiColors,
  useWindowShortcut,
} from '../../kit';
import { amountColor, amountOf, BOOKKEEPING_ENTRY_TYPES, cleanAmount, hasDueDate, listMissingDraftFields, noOptions } from './bookkeeping';
import { CreatableSelect } from './CreatableSelect';
import { useArchiveQuickCreate } from './useArchiveQuickCreate';
import { voucherTiles } from './vouchers';

/**
 * The caller owns the draft and must merge each change into it by key. A cleared field is sent as
 * an explicit undefined, so dropping undefined values while merging would keep the old content.
 */
interface EntryConfirmCardProps {
  draft: BookkeepingEntryDraft;
  /** Absent until they are loaded. */
  options?: BookkeepingOptions;
  /**
   * Disables the buttons and the extra section. In a batch, the fields above are inert as well.
   */
  submitting: boolean;
  /** Uploads further vouchers; the draft can't be left until they are attached. */
  vouchers: Pick<FileIntake<string>, 'busy' | 'choose'>;
  /** Starts at 1. */
  index: number;
  /**
   * Anything above 1 counts as a batch and changes the heading, the button texts and the choice of
   * buttons.
   */
  total: number;
  /**
   * Related fields arrive in one call, such as an id with its name, so that they can't drift apart
   * between two updates.
   */
  onChange(change: Partial<BookkeepingEntryDraft>): void;
  /** By the keyboard also while `submitting`: the user may be one entry ahead. */
  onSubmit(): void;
  /**
   * Offered only in a batch.
   */
  onSkip(): void;
  onCancel(): void;
  /** Each change of this value focuses the amount field. */
  focusSignal?: number;
}

/**
 * Select values are strings, and an empty one means nothing is chosen. 12 becomes "12", while
 * null, undefined and 0 become "".
 */
const idText = (id?: number | null) => (id ? String(id) : '');
/**
 * The id travels as text and is turned back with `Number` when the choice is made.
 */
const choiceOf = ({ id, name }: { id: number; name: string }): Choice => ({ value: String(id), label: name });
/**
 * Appears only once the options are loaded and the archive concerned is empty.
 */
const newHint = '没有档案时可直接输入新建';

/** A bookkeeping entry to check, correct and book. It can be operated entirely by keyboard. */
export function EntryConfirmCard(props: EntryConfirmCardProps) {
  // Without a `focusSignal` the value stays 0, so the amount field is focused once, when it is
  // mounted.
  const { draft, options, submitting, vouchers, index, total, onChange, onSubmit, onSkip, onCancel, focusSignal = 0 } = props;
  const panel = useRef<HTMLDivElement>(null);
  // The closed section is unmounted. Nothing typed there is lost, because its values live in the
  // draft.
  const [more, setMore] = useState(false);
  // Depends on `options` as well as on the draft, so the result can change when the archives
  // finish loading. The footer receives the same list as its issues.
  const missing = listMissingDraftFields(draft, options);
  // Applies to the buttons only. The shortcut checks `vouchers.busy` by itself and lets
  // `submitting` pass.
  const blocked = submitting || vouchers.busy;
  const inBatch = total > 1;
  // Counts the filled ones among four fields. A draft with company 3 and a subject code but no
  // account or counterparty gives 2. It follows the current draft, so clearing one lowers the
  // number, and at 0 the notice disappears.
  const common = [draft.companyId, draft.accountId, draft.counterpartyName, draft.subjectCode].filter(Boolean).length;
  useWindowShortcut(panel, 'ctrl+enter', () => {
    // The disabled button doesn't stop the keyboard, so its conditions on uploads and missing
    // fields are repeated here. The caller must cope with a call that arrives while the previous
    // entry is still being booked.
    if (!vouchers.busy && !missing.length) onSubmit();
  });

  return (
    <PersonnelPanel ref={panel} style={{ display: 'flex', flexDirection: 'column', gap: 2 }}>
      {inBatch && <Typography color="textSecondary">{`本次识别出 ${total} 笔 · 正在确认第 ${index} 笔`}</Typography>}
      <Box inert={submitting && inBatch} sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}>
        <TypeButtons chosen={draft.entryType} onChoose={entryType => onChange({ entryType })} />
        <AmountField draft={draft} onChange={amount => onChange({ amount })} focusSignal={focusSignal} />
        {common > 0 && (
          <Box
            sx={{
              display: 'flex',
              justifyContent: 'space-between',
              gap: 1,
              px: 1.5,
              py: 1,
              borderRadius: `${radii.control}px`,
              backgroundColor: cleanTokens.color.brandSoft,
            }}
          >
            <span>{`已带出 ${common} 项常用设置`}</span>
            <Typography component="span" color="textSecondary">
              可直接修改
            </Typography>
          </Box>
        )}
        <ArchiveFields draft={draft} options={options} onChange={onChange} />
        <Button
          variant="text"
          color="inherit"
          fullWidth
          aria-expanded={more}
          onClick={() => setMore(!more)}
          sx={{ justifyContent: 'space-between' }}
        >
          <span>补充信息</span>
          <Typography component="span" variant="caption" color="textSecondary">
            {`日期、摘要、凭证${hasDueDate(draft.entryType) ? '、到期日期' : ''}　${more ? '⌃' : '⌄'}`}
          </Typography>
        </Button>
        {/* These belong to the entry that is being booked. */}
        <Collapse in={more} unmountOnExit inert={submitting}>
          <Box sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr' }, gap: 2, pt: 1 }}>
            <BeijingDateTimePicker
              mode="date"
              label="日期"
              required
              alwaysShrinkLabel
              fullWidth
              value={draft.entryDate ?? ''}
              onChange={entryDate => onChange({ entryDate })}
            />
            {hasDueDate(draft.entryType) && (
              <BeijingDateTimePicker
                mode="date"
                label="到期日期"
                alwaysShrinkLabel
                fullWidth
                value={draft.dueDate ?? ''}
                onChange={dueDate => onChange({ dueDate: dueDate || undefined })}
              />
            )}
            <Box sx={{ gridColumn: '1 / -1' }}>
              <UnifiedTextField
                label="摘要"
                placeholder="这笔钱是干什么的"
                slotProps={{ inputLabel: { shrink: true } }}
                fullWidth
                value={draft.summary ?? ''}
                onChange={change => onChange({ summary: change.target.value })}
              />
            </Box>
            <Box sx={{ gridColumn: '1 / -1' }}>
              <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: 1 }}>
                <span>凭证</span>
                <Button variant="outlined" disabled={blocked} onClick={vouchers.choose}>
                  {vouchers.busy ? '上传中…' : '上传凭证'}
                </Button>
              </Box>
              <FileTiles
                files={voucherTiles(draft.voucherUrls)}
                removeText="删除 "
                onRemove={at => onChange({ voucherUrls: draft.voucherUrls.filter((_, place) => place !== at) })}
              />
            </Box>
          </Box>
        </Collapse>
      </Box>
      <FormFooter issues={missing}>
        <Button variant="text" color="inherit" disabled={blocked} onClick={onCancel}>
          {inBatch ? '放弃这批' : '重置'}
        </Button>
        {inBatch && (
          <Button variant="outlined" disabled={blocked} onClick={onSkip}>
            跳过
          </Button>
        )}
        <Button variant="contained" disabled={blocked || missing.length > 0} onClick={onSubmit}>
          {submitting ? '入账中…' : index < total ? `确认并下一笔（${index}/${total}）` : '确认入账'}
        </Button>
      </FormFooter>
    </PersonnelPanel>
  );
}

/**
 * A choice of one type, drawn as buttons with radio roles for assistive technology. Without a
 * chosen type none is checked. The type also decides the colour of the amount sign and whether the
 * due date is offered.
 */
function TypeButtons({ chosen, onChoose }: { chosen?: string; onChoose(type: BookkeepingEntryDraft['entryType']): void }) {
  return (
    <Box
      role="radiogroup"
      aria-label="记账类型"
      sx={{ display: 'flex', gap: 0.5, p: 0.5, borderRadius: `${radii.control}px`, backgroundColor: uiColors.canvas }}
    >
      {BOOKKEEPING_ENTRY_TYPES.map(({ key, label, hint }) => (
        <ButtonBase
          key={key}
          role="radio"
          aria-checked={key === chosen}
          title={hint}
          onClick={() => onChoose(key)}
          sx={{
            flex: 1,
            minHeight: 36,
            font: 'inherit',
            fontWeight: key === chosen ? 600 : 400,
            borderRadius: `${radii.control}px`,
            ...(key === chosen && { color: brandColor.main, backgroundColor: uiColors.surface }),
          }}
        >
          {label}
        </ButtonBase>
      ))}
    </Box>
  );
}

/**
 * Edits a number as text. The draft holds the parsed amount, and `typed` holds what the user sees,
 * because text such as "12." would lose its point if it were rebuilt from the number after each
 * key. The draft wins whenever the two disagree.
 */
function AmountField({
  draft,
  onChange,
  focusSignal,
}: {
  draft: BookkeepingEntryDraft;
  /**
   * Called without an amount when the text can't be read, which clears the amount in the draft
   * rather than leaving the last valid one.
   */
  onChange(amount?: number): void;
  focusSignal: number;
}) {
  const input = useRef<HTMLInputElement>(null);
  // Compared with undefined, so an amount of 0 starts as "0" and not as an empty field.
  const [typed, setTyped] = useState(() => (draft.amount === undefined ? '' : String(draft.amount)));
  // Show the amount of a newly loaded draft, but keep partial input such as "12.".
  const text = amountOf(typed) === draft.amount ? typed : draft.amount === undefined ? '' : String(draft.amount);
  // An empty field and a single point count as a beginning, not as an error. Other unreadable text
  // stays visible with the error: both its parsed value and the draft's amount are undefined, so
  // `typed` is still the text shown.
  const unreadable = !['', '.'].includes(text) && amountOf(text) === undefined;

  // A change of the signal triggers the effect.
  useEffect(() => {
    // Runs on mounting too. Selecting the content after focusing lets the next key replace the
    // proposed amount.
    input.current?.focus();
    input.current?.select();
  }, [focusSignal]);

  return (
    <TextField
      variant="standard"
      fullWidth
      placeholder="0.00"
      value={text}
      error={unreadable}
      helperText={unreadable && '请输入有效的金额，例如 1200.50'}
      inputRef={input}
      onChange={event => {
        // The stored text and the reported amount must both come from the cleaned text. If 12.5
        // was reported for "12.5", the next render finds them equal and keeps the text; if the
        // draft then changes to 80, they differ and "80" is shown.
        const next = cleanAmount(event.target.value);
        setTyped(next);
        onChange(amountOf(next));
      }}
      slotProps={{
        htmlInput: { 'aria-label': '金额', inputMode: 'decimal', autoComplete: 'off', ...selectOnEntry },
        input: {
          sx: { fontSize: 30, fontWeight: 600 },
          startAdornment: (
            <InputAdornment position="start" disableTypography sx={{ gap: 1, fontSize: 22, color: amountColor(draft.entryType) }}>
              <Typography component="span" color="textSecondary">
                金额
              </Typography>
              ¥
            </InputAdornment>
          ),
        },
      }}
    />
  );
}

/**
 * Chooses the four archive references. Company and account are stored by id with their name, the
 * subject by code with its name, and the counterparty primarily by name, with an id only if an
 * archive record matches.
 */
function ArchiveFields({ draft, options, onChange }: Pick<EntryConfirmCardProps, 'draft' | 'options' | 'onChange'>) {
  // The fallback allows rendering before the options are loaded. The fields below still test
  // `options` itself: until then they are marked as required, and afterwards company, account and
  // subject lose the mark if their archive has no records.
  const { companies, accounts, subjects, partners } = options ?? noOptions;
  const { createCompany, createAccount } = useArchiveQuickCreate();
  // Adapts either create function to the select, which needs a choice instead of a record. A
  // failed creation returns nothing, and that is passed on, so no choice is made.
  const create = (make: typeof createCompany | typeof createAccount) => async (name: string) => {
    const made = await make(name);
    return made && choiceOf(made);
  };
  // An account "Main" with number 12345678 is shown as "Main · 5678"; a number of four digits or
  // fewer appears whole. This label is for display: on a choice, the plain name is looked up in
  // `accounts`, and the label is used only for an account not found there.
  const accountLabel = ({ name, accountNo }: { name: string; accountNo?: string }) =>
    accountNo ? `${name} · ${accountNo.slice(-4)}` : name;
  // Only controls the hint below the field; nothing is created at this point.
  const isNewPartner = !!draft.counterpartyName && !draft.counterpartyId;

  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr' }, gap: 2 }}>
      <CreatableSelect
        label="公司主体"
        placeholder="选择或输入新建"
        required={!options || companies.length > 0}
        value={idText(draft.companyId)}
        options={companies.map(choiceOf)}
        onCreate={create(createCompany)}
        onChange={(value, option) => onChange({ companyId: value ? Number(value) : undefined, companyName: option?.label })}
        helperText={options && !companies.length ? newHint : undefined}
      />
      <CreatableSelect
        label="银行账户"
        placeholder="选择或输入新建"
        required={!options || accounts.length > 0}
        value={idText(draft.accountId)}
        options={accounts.map(account => ({ value: String(account.id), label: accountLabel(account) }))}
        onCreate={create(createAccount)}
        onChange={(value, option) =>
          onChange({
            accountId: value ? Number(value) : undefined,
            accountName: value ? (accounts.find(({ id }) => String(id) === value)?.name ?? option?.label) : undefined,
          })
        }
        helperText={options && !accounts.length ? newHint : undefined}
      />
      <SearchSelect
        label="往来企业"
        required
        freeText
        value={draft.counterpartyName ?? ''}
        options={partners.map(({ name }) => ({ value: name, label: name }))}
        onChange={typed => {
          // Trimmed before the comparison, so " Alpha " finds the record "Alpha". Spaces alone
          // become an undefined name.
          const name = typed.trim();
          // The id is looked up again on every change, so it can't outlive the name it belonged
          // to. If "Alpha" has id 7, typing "Alpha" sets 7, and going on to "Alpha 2" clears it
          // unless that name exists too. The match is exact, including upper and lower case.
          onChange({ counterpartyName: name || undefined, counterpartyId: partners.find(partner => partner.name === name)?.id });
        }}
        helperText={isNewPartner ? '提交后自动新建档案' : undefined}
      />
      <SearchSelect
        label="会计科目"
        required={!options || subjects.length > 0}
        value={draft.subjectCode ?? ''}
        options={subjects.map(({ code, name }) => ({ value: code, label: name }))}
        onChange={code => onChange({ subjectCode: code || undefined, subjectName: subjects.find(subject => subject.code === code)?.name })}
        helperText={options && !subjects.length ? '请先建立会计科目' : undefined}
      />
    </Box>
  );
}
