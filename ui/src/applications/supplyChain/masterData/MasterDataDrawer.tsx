/*
 * Builds the form for a new or existing master record from the field list declared for its
 * resource, so that one drawer serves items, groups, BOMs and warehouses. The presence of a record
 * decides between creating and editing. Records are converted to form values on opening and again
 * when the stored one is read back. The references supply the brand and group choices, and for a
 * BOM the line editor works on the same form store as the other fields.
 */
import { useState } from 'react';
import { codeOfRecord, type MasterRecord, type MasterResource, masterKeys, supplyChainApi } from '../../../api/supplyChain';
import { Button, DefinedFields, type FieldDefinition, type FieldProps, FormDialog, NoticeAlert, SearchSelect, useSave } from '../../../kit';
import { lineProblem } from '../pieces/lineProblems';
import { Identity } from '../pieces/MasterDataThumbnail';
import { supplyData, type useSupplyOptions, withEmpty } from '../pieces/supplyData';
import { Blocks } from '../pieces/workbench';
import { BomLinesEditor } from './BomLinesEditor';
import { type BomFormLine, bomLineProblem, isCompleteBomLine } from './bomForm';
import { followItemField, newItemCodeLook } from './itemCodeField';
import { groupDisplayName } from './masterDataCells';
import { codeProblems, textOf, toMasterForm } from './masterDataForm';
import { type MasterDataField, type MasterValues, masterDataResources } from './masterDataResources';
import { createMasterSave, readMasterRecord } from './saveMasterRecord';

/**
 * The hook's whole result is passed around, not just its options, because the drawer also needs
 * the error, reload, renew and now.
 */
type References = ReturnType<typeof useSupplyOptions>;

interface Props {
  resource: MasterResource;
  record?: MasterRecord;
  references: References;
  onClose(): void;
}

/** The form of a new or a stored master record. */
export function MasterDataDrawer({ resource, record, references, onClose }: Props) {
  const { fields, create, codeHint } = masterDataResources[resource];
  // The initializer runs once per mounted drawer, so re-renders keep the same save function. A
  // different record passed later would not reach it, which is why the list page gives the edit
  // drawer the record id as its key.
  const [work] = useState(() => createMasterSave(resource, record));
  const save = useSave(supplyData, work, { success: sentence => sentence, failure: '保存失败' });

  // These rules go to the dialog, apart from the fields that are drawn, and do not depend on the
  // current values. For items, now() is called when the also function runs, so it works with the
  // references of that moment and not with those of the last render.
  const rules = fields.map(
    ({ key, label, required }): FieldDefinition<MasterValues> => ({
      key,
      label,
      required: required && `请填写${label}`,
      also: resource === 'items' ? (_, values) => followItemField(key, values, references.now()) : undefined,
    }),
  );
  // Adds what depends on the current values, so it is called on each render of the form. The
  // reference select receives the chosen brand and can narrow the groups to it, and the code field
  // of a new item gets its own look; for a stored item, that field stays as declared.
  const toShown = (field: MasterDataField, values: MasterValues): FieldDefinition<MasterValues> => ({
    ...field,
    options: field.options && withEmpty('不选择', field.options),
    control:
      field.reference &&
      (props => <ReferenceSelect {...props} kind={field.reference!} brandId={textOf(values.brandId)} references={references} />),
    ...(field.key === 'itemCode' && !record && newItemCodeLook(values, references.options)),
  });

  return (
    <FormDialog
      as="drawer"
      title={record ? `编辑${masterKeys[resource].noun}` : create}
      subtitle={record ? codeOfRecord(resource, record) : codeHint}
      start={toMasterForm(resource, record)}
      stored={
        record && {
          // The record read back passes through the same conversion as the opening values, so the
          // two can be compared field by field.
          read: async () => toMasterForm(resource, (await readMasterRecord(resource, record.id)).item),
          // BOM lines are drawn by their own editor, so they get a label here if no declared field
          // has that key.
          labelOf: ([name]) => fields.find(({ key }) => key === name)?.label ?? (name === 'lines' ? 'BOM 子项' : undefined),
          textOf: (value, path) => textOfValue(value, path, fields, references.options),
        }
      }
      fields={rules}
      problemsOf={values => [
        resource === 'boms' && lineProblem(values.lines as BomFormLine[], line => !isCompleteBomLine(line), bomLineProblem),
        ...(resource === 'warehouses' ? codeProblems(values) : []),
      ]}
      askBeforeDiscard={{ message: '当前修改尚未保存，关闭后修改会丢失。' }}
      ctrlEnter
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Blocks>
          {references.error && fields.some(field => field.reference) && (
            <NoticeAlert
              severity="error"
              action={
                <Button color="inherit" onClick={references.reload}>
                  重新加载
                </Button>
              }
            >
              品牌和商品分组加载失败
            </NoticeAlert>
          )}
          <DefinedFields form={form} columns={2} fields={fields.map(field => toShown(field, form.values))} />
          {resource === 'boms' && <BomLinesEditor form={form} />}
        </Blocks>
      )}
    </FormDialog>
  );
}

/** A value that two people have changed, as the user reads it. */
function textOfValue(value: unknown, [name]: string[], fields: MasterDataField[], { brands, groups }: References['options']) {
  // Only the first part of the path is used to find the field. Brand and group ids are turned into
  // names, option codes into labels and a BOM line into its component's label. A plain text field
  // has no options and gives undefined.
  const field = fields.find(({ key }) => key === name);
  if (field?.reference === 'brands') return brands.find(({ id }) => id === value)?.name;
  if (field?.reference === 'groups') return groupDisplayName(groups.find(({ id }) => id === value)?.groupName ?? '');
  if (name === 'lines') return textOf((value as BomFormLine | undefined)?.component?.label) || undefined;
  return field?.options?.find(option => option.value === value)?.label;
}

/** A select of brands, or of the groups of the form's brand. An inactive record is offered only while it is the value. */
function ReferenceSelect({
  kind,
  brandId,
  references,
  ...field
}: FieldProps<unknown> & { kind: 'brands' | 'groups'; brandId: string; references: References }) {
  const value = textOf(field.value);
  const { brands, groups } = references.options;
  // With brand A chosen, an active item group of brand B is left out, unless it is the current
  // value, which stays so that its name can still be shown. With no brand chosen, active item
  // groups of all brands are offered.
  const choices =
    kind === 'brands'
      ? brands.filter(brand => brand.isActive || brand.id === value).map(({ id, name }) => ({ value: id, label: name }))
      : groups
          .filter(
            group =>
              group.id === value || (group.status === 'ACTIVE' && group.objectType === 'ITEM' && (!brandId || group.brandId === brandId)),
          )
          .map(({ id, groupName }) => ({ value: id, label: groupDisplayName(groupName) }));

  // Creates a record from the typed name alone; a new group also takes the brand that the form
  // holds at that moment.
  async function create(name: string) {
    const { item } = await supplyChainApi.createSupplyChainRecordByName(kind, name, kind === 'groups' ? { brandId } : undefined);
    // The choices are built from the references, so these are renewed before the new id is
    // returned. Otherwise the select would be given a value that none of its options has.
    await references.renew();
    return { value: item.id, label: name };
  }

  // A required field gets no blank choice. That blank choice has an empty value, so contentOf
  // shows it as plain text and not as a brand with a picture.
  return (
    <SearchSelect
      {...field}
      value={value}
      options={field.required ? choices : withEmpty('不选择', choices)}
      onCreate={create}
      contentOf={({ value, label }) =>
        kind === 'brands' && value ? (
          <Identity initial size={24} label={label} src={brands.find(brand => brand.id === value)?.logoUrl} />
        ) : (
          label
        )
      }
    />
  );
}
