/*
 * Shows an approval form for editing in three panes: the palette adds controls, the phone preview
 * selects and arranges them, and the properties pane edits the selected one. It holds no copy of
 * the form. Each edit builds a new field array from the `draft` prop and passes it up through
 * `onChange`, and the parent's next render brings it back. The selection also belongs to the
 * parent, so adding and removing report both a new list and a new selected id.
 */
import { useRef } from 'react';
import type { ApprovalTemplateDraft, ApprovalTemplateField, HrLeaveType } from '../../../../../common/api/approval';
import { type ApprovalControlType, canAddApprovalField, copyOfField, createApprovalField } from '../../../../../common/approval';
import { Box, moveKey, stopAtUnsettled, uiColors } from '../../../kit';
import { outlined } from '../look';
import { ApprovalFieldPalette } from './ApprovalFieldPalette';
import { ApprovalFieldProperties } from './ApprovalFieldProperties';
import { ApprovalPhonePreview } from './ApprovalPhonePreview';

// Container queries, because the two navigation columns make the designer much narrower than the window.
const columns = {
  display: 'grid',
  gap: 1.5,
  gridTemplateColumns: 'minmax(0, 1fr)',
  '& > *': { ...outlined, p: 1.5, minWidth: 0 },
  '& > [data-preview-pane]': { backgroundColor: uiColors.canvas },
  '@container (min-width: 560px) and (max-width: 739.9px)': {
    gridTemplateColumns: '228px minmax(0, 1fr)',
    '& > :last-child': { gridColumn: '1 / -1' },
  },
  '@container (min-width: 740px)': {
    height: '100%',
    gridTemplateRows: 'minmax(0, 1fr)',
    gridTemplateColumns: '172px minmax(0, 1fr) 252px',
    '& > *': { overflowY: 'auto' },
  },
  '@container (min-width: 1022px)': { gridTemplateColumns: '248px minmax(420px, 1fr) minmax(330px, 370px)' },
};

/** The designer's template tab: palette, phone preview and properties over the working copy. */
export function ApprovalFormPanes(props: {
  draft: ApprovalTemplateDraft;
  leaveTypes: HrLeaveType[];
  canAdd: boolean;
  selectedId: string;
  onSelect(id: string): void;
  onChange(change: Partial<ApprovalTemplateDraft>): void;
}) {
  const { draft, selectedId, onSelect, onChange } = props;
  const { fields } = draft.form;
  const setFields = (next: ApprovalTemplateField[]) => onChange({ form: { fields: next } });
  // Gives -1 for an unknown id. Reading `fields[-1]` then yields undefined, which `move` ignores
  // and the properties pane receives as having no field.
  const placeOf = (id: string) => fields.findIndex(field => field.id === id);

  const panes = useRef<HTMLDivElement>(null);
  /** The properties of another control replace those of the selected one. */
  function select(id: string) {
    if (id !== selectedId && !stopAtUnsettled(panes.current)) onSelect(id);
  }
  // The check for unsettled input comes before the list changes, because selecting the new field
  // replaces the properties pane. Copying the field at place 1 inserts at 2, directly below its
  // source.
  function insert(field: ApprovalTemplateField, place: number) {
    if (stopAtUnsettled(panes.current)) return;
    setFields([...fields.slice(0, place), field, ...fields.slice(place)]);
    onSelect(field.id);
  }
  function add(type: ApprovalControlType) {
    if (props.canAdd && canAddApprovalField(fields, type)) insert(createApprovalField(type, fields), fields.length);
  }
  // A place outside the list finds no target, so moving the first control by -1 changes nothing.
  // Dropping a control on itself is ignored too.
  function move(id: string, targetPlace: number) {
    const [field, target] = [fields[placeOf(id)], fields[targetPlace]];
    if (field && target && field !== target) setFields(moveKey(fields, field, target, 'there'));
  }
  // `placeOf` still searches the old list, so its index now points at the follower in `rest`.
  // Removing b from a, b, c gives place 1 and selects c; removing c gives place 2, which is empty,
  // and selects b.
  function remove(id: string) {
    const rest = fields.filter(field => field.id !== id);
    setFields(rest);
    onSelect((rest[placeOf(id)] ?? rest.at(-1))?.id ?? '');
  }

  return (
    <Box ref={panes} sx={columns}>
      <ApprovalFieldPalette fields={fields} onAdd={add} />
      <div data-preview-pane="">
        <ApprovalPhonePreview
          templateName={draft.name}
          fields={fields}
          selectedId={selectedId}
          onSelect={select}
          onMove={(id, targetId) => move(id, placeOf(targetId))}
          onMoveBy={(id, offset) => move(id, placeOf(id) + offset)}
          onCopy={id => insert(copyOfField(fields[placeOf(id)], fields), placeOf(id) + 1)}
          onDelete={remove}
        />
      </div>
      <ApprovalFieldProperties
        draft={draft}
        field={fields[placeOf(selectedId)]}
        leaveTypes={props.leaveTypes}
        onTemplateChange={onChange}
        onFieldChange={changed => setFields(fields.map(field => (field.id === changed.id ? changed : field)))}
      />
    </Box>
  );
}
