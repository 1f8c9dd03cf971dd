/*
 * Renders one repeatable list of the archive form as collapsible cards, with a button that adds an
 * entry and a delete button on each card. The entries live in the form's payload and are changed
 * by dispatching actions, while the open state of the cards and the place of the newest entry are
 * local state held by position. `add` and `remove` therefore update both sides together, or the
 * open state would belong to the wrong card. Each card sums up its entry in one line and holds the
 * entry's fields and, once the entry has a key, its image slot.
 */
import { useEffect, useRef, useState } from 'react';
import {
  AddIcon,
  Box,
  Button,
  ButtonBase,
  cleanTokens,
  DeleteIcon,
  EmptyState,
  ExpandMoreIcon,
  IconButton,
  panelRadius,
  ToneChip,
  Typography,
  uiColors,
} from '../../../../kit';
import { type ArchiveListName, fieldText, HR_ARCHIVE_LIST_SECTIONS, textOf } from '../model/archiveFields';
import { archiveItemKey, certificateGroup, workEvidenceGroup } from '../model/archivePayload';
import { joinFilled } from '../model/archiveTexts';
import { ArchiveImageField } from './EmployeeArchiveImageUpload';
import { ArchiveField, ArchiveFieldGrid, ArchiveFormSection } from './formPieces';
import type { ArchiveForm } from './useArchiveForm';

/** The `data-` attributes for one element of a list editor. */
function markers(name: ArchiveListName, piece: string) {
  // Spreading `false` adds nothing, so each condition just drops its attribute. For `contracts`
  // and `card` the result has the dynamic and the contract attribute; for `educations` and `card`
  // it has the dynamic and the contact-experience one; for `contracts` and `empty` the dynamic one
  // alone.
  const isContract = name === 'contracts';
  return {
    [`data-employee-archive-dynamic-${piece}`]: name,
    ...(isContract && piece !== 'empty' && { [`data-employee-archive-contract-${piece}`]: '' }),
    ...(!isContract && ['card', 'fields'].includes(piece) && { [`data-employee-archive-contact-experience-${piece}`]: '' }),
  };
}

/** One of the archive's repeatable lists, as a column of collapsible cards. */
export function ArchiveListEditor({ form, name }: { form: ArchiveForm; name: ArchiveListName }) {
  const { title } = HR_ARCHIVE_LIST_SECTIONS[name];
  // The lists hold entries of different shapes, so they are widened to `object` here and read
  // through helpers that take a field key.
  const items: object[] = form.payload[name];
  /** Open state by position. A card that was never toggled is open only if it is the first. */
  const [toggled, setToggled] = useState<(boolean | undefined)[]>([]);
  // Position of the entry that was added last. It makes that card scroll into view and is cleared
  // on removal, because positions shift then.
  const [added, setAdded] = useState<number>();
  // Builds a fresh array in which one place is set and the others keep their value, including
  // `undefined` for "never toggled". With `toggled` as `[false]`, a call for index 2 and length 3
  // gives `[false, undefined, true]`.
  const toggle = (index: number, open: boolean, length = items.length) =>
    setToggled(Array.from({ length }, (_, place) => (place === index ? open : toggled[place])));

  // `items` still is the list of this render after the dispatch, so `items.length` is the index of
  // the new entry, provided that `list-add` appends. With two entries the new one gets index 2,
  // and the open state needs length 3, which is why the length is passed explicitly.
  function add() {
    form.dispatch({ type: 'list-add', list: name });
    toggle(items.length, true, items.length + 1);
    setAdded(items.length);
  }
  // Cutting the same place out of `toggled` keeps the open state with its card: removing index 0
  // from `[false, true, undefined]` leaves `[true, undefined]`. A card that was never toggled
  // opens by default if it moves up to the first place.
  function remove(index: number) {
    form.dispatch({ type: 'list-remove', list: name, index });
    setToggled(toggled.toSpliced(index, 1));
    setAdded(undefined);
  }

  // One element for two places: the section header and, for contracts, also the box that is shown
  // while the list is empty.
  const addButton = (
    <Button {...markers(name, 'add')} variant="outlined" startIcon={<AddIcon />} disabled={form.busy} onClick={add}>
      新增{title}
    </Button>
  );
  const empty =
    name === 'contracts' ? (
      <EmptyState
        {...markers(name, 'empty')}
        compact
        icon={null}
        title={`暂无${title}`}
        description="点击下方按钮开始填写"
        action={addButton}
        sx={{ border: `1px dashed ${cleanTokens.color.borderStrong}`, borderRadius: panelRadius }}
      />
    ) : (
      <Typography {...markers(name, 'empty')} sx={{ color: uiColors.subtle }}>
        暂无{title}，点击右上角新增
      </Typography>
    );
  // A card is keyed by its entry's own key where there is one, so it keeps its component, and an
  // upload running in it, when an earlier card is removed. Entries without a key fall back to
  // their position. `??` rather than `||` matters for `open`: a first card that was closed by hand
  // holds `false` and must stay closed.
  return (
    <ArchiveFormSection
      {...markers(name, 'list')}
      title={title}
      description={`按实际情况维护${title}，未填写的字段可暂时留空`}
      actions={addButton}
    >
      {items.length === 0 && empty}
      {items.map((item, index) => (
        <EntryCard
          key={archiveItemKey(item) || index}
          form={form}
          name={name}
          index={index}
          isNew={index === added}
          open={toggled[index] ?? index === 0}
          onToggle={open => toggle(index, open)}
          onRemove={() => remove(index)}
        />
      ))}
    </ArchiveFormSection>
  );
}

/**
 * Names an entry by list and position, which is also how the dispatched actions address it.
 */
interface EntryProps {
  form: ArchiveForm;
  name: ArchiveListName;
  index: number;
}

/**
 * The open state is owned by the list editor, so the card reports a wish through `onToggle` and
 * draws what it is given. `entry` gathers the three props that are passed on unchanged to
 * `EntryFields`.
 */
function EntryCard({
  isNew,
  open,
  onToggle,
  onRemove,
  ...entry
}: EntryProps & { isNew: boolean; open: boolean; onToggle(open: boolean): void; onRemove(): void }) {
  const { form, name, index } = entry;
  const { title, summaryKeys, fields } = HR_ARCHIVE_LIST_SECTIONS[name];
  // Drawn from the list's summary keys alone, so the chip says "已填写" as soon as one of them has
  // text, even if other fields are still blank.
  const summary = joinFilled(summaryKeys.map(key => fieldText(form.payload[name][index], fields, key)));
  const card = useRef<HTMLDivElement>(null);
  // Runs after the new card is in the page. `nearest` scrolls as little as possible and not at all
  // if the card is already in view.
  useEffect(() => {
    if (isNew) card.current?.scrollIntoView({ block: 'nearest' });
  }, [isNew]);

  return (
    <Box ref={card} {...markers(name, 'card')} sx={{ border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }}>
      <Box
        sx={{ display: 'flex', alignItems: 'center', pr: 1, borderRadius: panelRadius, backgroundColor: cleanTokens.color.surfaceSubtle }}
      >
        <ButtonBase
          aria-expanded={open}
          onClick={() => onToggle(!open)}
          sx={{ flex: 1, minWidth: 0, gap: 1, px: 1.5, py: 1, textAlign: 'left' }}
        >
          <Box component="span" sx={{ display: 'grid', flex: 1, minWidth: 0 }}>
            <Typography component="span" sx={{ fontWeight: 600 }}>
              {title} {index + 1}
              <ToneChip label={summary ? '已填写' : '待完善'} tone={summary ? 'success' : 'neutral'} sx={{ ml: 1 }} />
            </Typography>
            <Typography {...markers(name, 'summary')} noWrap variant="caption" color="textSecondary">
              {summary || `尚未填写${title}`}
            </Typography>
          </Box>
          {name === 'contracts' && (
            <Typography
              {...markers(name, 'toggle-label')}
              variant="caption"
              color="textSecondary"
              sx={{ display: { xs: 'none', sm: 'block' } }}
            >
              {open ? '收起详情' : '展开详情'}
            </Typography>
          )}
          <ExpandMoreIcon fontSize="small" sx={{ color: uiColors.subtle, transform: open ? 'rotate(180deg)' : undefined }} />
        </ButtonBase>
        <IconButton size="small" aria-label={`删除${title}${index + 1}`} disabled={form.busy} onClick={onRemove}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      </Box>
      {/* Hidden, not unmounted, so that an upload continues while its card is collapsed. */}
      <Box hidden={!open} sx={{ p: 2 }}>
        <EntryFields {...entry} />
      </Box>
    </Box>
  );
}

function EntryFields({ form, name, index }: EntryProps) {
  const item: object = form.payload[name][index];
  // The key ties images to their entry. An entry without one gets no image slot, since there would
  // be nothing to attach the files to.
  const key = archiveItemKey(item);
  return (
    <>
      <ArchiveFieldGrid {...markers(name, 'fields')} wideColumns={2}>
        {HR_ARCHIVE_LIST_SECTIONS[name].fields.map(field => (
          <ArchiveField
            key={field.key}
            field={field}
            value={textOf(item, field.key)}
            disabled={form.busy}
            onChange={value => form.dispatch({ type: 'list-field', list: name, index, key: field.key, value })}
          />
        ))}
      </ArchiveFieldGrid>
      {key && (
        <Box {...markers(name, 'attachment')} sx={{ mt: 2, maxWidth: name === 'educations' ? 360 : undefined }}>
          {name === 'educations' ? (
            <ArchiveImageField form={form} group={certificateGroup(key)} document={form.documentSlot('graduation_certificate', key)} />
          ) : (
            <ArchiveImageField form={form} group={workEvidenceGroup(key)} multiple />
          )}
        </Box>
      )}
    </>
  );
}
