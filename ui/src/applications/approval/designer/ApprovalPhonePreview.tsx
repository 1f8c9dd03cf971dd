/*
 * Draws the form inside a phone frame and turns clicks, keyboard focus, drags and tool buttons
 * into requests to the parent. Nothing is reordered here: callbacks carry field ids, and the cards
 * change once new `fields` arrive. Each field gets a draggable wrapper around a card, and the
 * selected card also shows its tools. The drag handlers share one ref that remembers which field
 * is under way.
 */
import { type DragEvent, useEffect, useRef } from 'react';
import type { ApprovalTemplateField } from '../../../../../common/api/approval';
import { isBusinessControl } from '../../../../../common/approval';
import {
  AddIcon,
  Box,
  brandColor,
  ChevronLeftIcon,
  cleanTokens,
  DeleteIcon,
  EmptyState,
  fontSizes,
  IconButton,
  onDragAbove,
  oneLine,
  RadioCheckedIcon,
  uiColors,
} from '../../../kit';
import { BatteryIcon, CopyIcon, DownIcon, DragIcon, EllipsisIcon, SignalIcon, UpIcon, WifiIcon } from '../icons';
import { column, iconTile, line, outlined, row, spreadRow } from '../look';
import { ApprovalCompositePreview } from './controlPreviews';

interface PhonePreviewProps {
  templateName: string;
  fields: ApprovalTemplateField[];
  selectedId: string;
  onSelect(id: string): void;
  /**
   * Drag and drop names the field it was dropped on, while the arrow buttons use `onMoveBy` with a
   * step. The parent turns both into a target place.
   */
  onMove(id: string, targetId: string): void;
  onMoveBy(id: string, offset: -1 | 1): void;
  onCopy(id: string): void;
  onDelete(id: string): void;
}

const casing = uiColors.textStrong;
/**
 * The height follows the window within limits: a window 900px high gives 655px, one of 800px stays
 * at 590px and one of 1000px stops at 700px. The `::before` block is the notch, centred by 35% on
 * the left and 30% of width.
 */
const phoneLook = {
  position: 'relative',
  display: 'flex',
  flexDirection: 'column',
  mx: 'auto',
  maxWidth: 390,
  height: 'clamp(590px, 100vh - 245px, 700px)',
  overflow: 'hidden',
  border: `7px solid ${casing}`,
  borderRadius: '42px',
  backgroundColor: uiColors.surface,
  '&::before': {
    content: '""',
    position: 'absolute',
    top: 0,
    left: '35%',
    width: '30%',
    height: 20,
    borderRadius: '0 0 12px 12px',
    backgroundColor: casing,
  },
  '@media (prefers-reduced-motion: reduce)': { '& *': { transition: 'none', animation: 'none', scrollBehavior: 'auto' } },
};
/**
 * Only this list scrolls, so the phone's bars stay in place. `overscrollBehavior` keeps a scroll
 * that reaches the end from moving the pane around it.
 */
const listLook = { ...column, flex: 1, gap: 1, p: 1, overflowY: 'auto', overscrollBehavior: 'contain', backgroundColor: uiColors.canvas };

/** The form as an applicant sees it; here controls are selected, ordered, copied and deleted. */
export function ApprovalPhonePreview({ templateName, ...props }: PhonePreviewProps) {
  // A ref rather than state, since nothing drawn depends on it and a drag should not render the
  // cards again.
  const draggedId = useRef('');
  // Builds the handlers for one card, which can be both the source and the target of a drag. The
  // browser allows a drop only where the drag-over event has its default prevented.
  const dragging = (id: string) => ({
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.setData('text/plain', id);
      dataTransfer.effectAllowed = 'move';
      draggedId.current = id;
    },
    ...onDragAbove(event => event.preventDefault()),
    // Also runs when a drag is cancelled or ends outside the cards, where no drop handler would
    // clear the id.
    onDragEnd() {
      draggedId.current = '';
    },
    onDrop(event: DragEvent) {
      event.preventDefault();
      // The ref stands in when the transfer carries no text. Text dragged in from elsewhere can
      // arrive here as well; it matches no field id, so the parent's `move` ignores it.
      const dragged = event.dataTransfer.getData('text/plain') || draggedId.current;
      draggedId.current = '';
      if (dragged) props.onMove(dragged, id);
    },
  });
  const plus = (
    <Box sx={{ ...iconTile(brandColor.main, cleanTokens.color.brandSoft, 44), borderRadius: '50%' }}>
      <AddIcon />
    </Box>
  );

  return (
    <Box sx={phoneLook}>
      <PhoneBars title={templateName || '未命名审批'} />
      <Box sx={listLook}>
        {props.fields.map((field, index) => (
          <Box key={field.id} draggable {...dragging(field.id)} sx={{ position: 'relative' }}>
            <ControlCard {...props} field={field} index={index} />
          </Box>
        ))}
        {props.fields.length === 0 && <EmptyState icon={plus} title="添加第一个表单控件" description="表单控件可自由增减和调整顺序" />}
      </Box>
      <Box aria-hidden sx={{ width: 110, height: 4, mx: 'auto', my: 1, flexShrink: 0, borderRadius: 2, backgroundColor: casing }} />
    </Box>
  );
}

/**
 * Only the title varies. The clock and the icons are decoration and hidden from screen readers.
 */
function PhoneBars({ title }: { title: string }) {
  return (
    <>
      <Box aria-hidden sx={{ ...row, gap: 0.25, px: 2.5, pt: 0.75, fontSize: fontSizes.caption, '& svg': { fontSize: 14 } }}>
        <Box sx={{ flex: 1, fontWeight: 600 }}>9:41</Box>
        <SignalIcon />
        <WifiIcon />
        <BatteryIcon />
      </Box>
      <Box sx={{ ...spreadRow, px: 1, py: 0.75, borderBottom: line }}>
        <IconButton size="small" aria-label="返回上一页" sx={{ mr: 3 }}>
          <ChevronLeftIcon />
        </IconButton>
        <Box sx={{ ...oneLine, maxWidth: 180, fontWeight: 600 }}>{title}</Box>
        <Box aria-hidden sx={{ ...row, px: 1, py: 0.5, border: line, borderRadius: '14px', '& svg': { fontSize: 16 } }}>
          <EllipsisIcon />
          <RadioCheckedIcon />
        </Box>
      </Box>
    </>
  );
}

function ControlCard({
  field,
  index,
  ...preview
}: Omit<PhonePreviewProps, 'templateName'> & { field: ApprovalTemplateField; index: number }) {
  const { id, label } = field;
  const selected = id === preview.selectedId;
  // With `nearest`, a card that is already fully visible doesn't scroll, so clicking one leaves
  // the list where it is.
  const card = useRef<HTMLDivElement>(null);
  // A newly added control may be outside the preview's visible area.
  useEffect(() => {
    if (selected) card.current?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  // The first card can't go up and the last can't go down; a lone card has both arrows disabled.
  // Keys other than `verb`, `Icon` and `run` are spread onto the button, so an entry may leave out
  // `disabled` or `color`.
  const tools = [
    { verb: '上移', Icon: UpIcon, disabled: index === 0, run: () => preview.onMoveBy(id, -1) },
    { verb: '下移', Icon: DownIcon, disabled: index === preview.fields.length - 1, run: () => preview.onMoveBy(id, 1) },
    { verb: '复制', Icon: CopyIcon, disabled: isBusinessControl(field.type), run: () => preview.onCopy(id) },
    { verb: '删除', Icon: DeleteIcon, color: 'error' as const, run: () => preview.onDelete(id) },
  ];
  // Is `false` for an unselected card, and spreading that adds no styles.
  const highlight = selected && { borderColor: brandColor.main, backgroundColor: cleanTokens.color.brandSoft };
  // The tools are a sibling of the card, not a child, so their clicks don't bubble into its
  // `onClick`. The label row gets right padding while selected to keep clear of the buttons.
  // Selecting on focus is limited to `:focus-visible`, which serves keyboard users; with a mouse,
  // the selection normally waits for the click.
  return (
    <>
      <Box
        ref={card}
        role="button"
        tabIndex={0}
        aria-label={`编辑${label}控件`}
        aria-pressed={selected}
        onClick={() => preview.onSelect(id)}
        onFocus={event => event.currentTarget.matches(':focus-visible') && preview.onSelect(id)}
        sx={{ ...outlined, ...highlight, p: 1.25, cursor: 'grab' }}
      >
        <Box sx={{ ...row, gap: 0.25, mb: 1, pr: selected ? 13 : 0, fontWeight: 600 }}>
          <DragIcon sx={{ fontSize: 16, color: uiColors.subtle }} />
          <Box sx={oneLine}>{label}</Box>
          {field.required && <Box sx={{ color: 'error.main' }}>*</Box>}
        </Box>
        <ApprovalCompositePreview field={field} />
      </Box>
      {selected && (
        <Box sx={{ ...outlined, position: 'absolute', top: 6, right: 6, display: 'flex' }}>
          {tools.map(({ verb, Icon, run, ...button }) => (
            <IconButton key={verb} {...button} size="small" aria-label={`${verb}${label}`} onClick={run} sx={{ width: 26, height: 26 }}>
              <Icon sx={{ fontSize: 15 }} />
            </IconButton>
          ))}
        </Box>
      )}
    </>
  );
}
