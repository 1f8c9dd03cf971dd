/*
 * Draws one stored master record in a drawer, without editing. A record with a `versions` key is
 * handed to the BOM view. Any other record is turned into form values first, so the details come
 * from the same field definitions and flattened values that the form uses. The fields that apply
 * are then grouped by section, and each value is formatted according to its field type.
 */
import { codeOfRecord, type MasterRecord, type MasterResource, nameOfRecord, type SupplyChainOptions } from '../../../api/supplyChain';
import { DetailGrid, FieldGroup, FileTiles, OverlayFrame, ToneChip } from '../../../kit';
import { Blocks } from '../pieces/workbench';
import { BomView } from './BomView';
import { formatMasterDataCell } from './masterDataCells';
import { toMasterForm } from './masterDataForm';
import { type MasterDataField, masterDataResources, masterDataStatuses } from './masterDataResources';

interface Props {
  resource: MasterResource;
  record: MasterRecord;
  references: SupplyChainOptions;
}

/** The read-only view of a master record. */
export function MasterDataView({ onClose, ...props }: Props & { onClose(): void }) {
  const { resource, record, references } = props;
  return (
    <OverlayFrame
      as="drawer"
      title={nameOfRecord(resource, record)}
      subtitle={codeOfRecord(resource, record)}
      status={<ToneChip table={masterDataStatuses} code={record.status} />}
      onClose={onClose}
    >
      <Blocks>{'versions' in record ? <BomView bom={record} references={references} /> : <Sections {...props} />}</Blocks>
    </OverlayFrame>
  );
}

function Sections({ resource, record, references }: Props) {
  // The flattened form values are needed here: `contactName`, for example, is read from the first
  // entry of `contacts`.
  const values = toMasterForm(resource, record);
  // A field without a condition stays. A group with a blank prefix loses its separator, sequence
  // length and manual-code rows.
  const fields = masterDataResources[resource].fields.filter(field => field.shown?.(values) ?? true);

  // Switches are handled before the cell formatter, which would print a boolean as the text
  // "true". An empty picture list yields `false`, so no tiles are drawn.
  function shown({ key, label, type }: MasterDataField) {
    if (type === 'switch') return values[key] ? '是' : '否';
    if (type !== 'images') return formatMasterDataCell(values, key, references);
    const urls = (values[key] ?? []) as string[];
    return urls.length > 0 && <FileTiles files={urls.map((url, index) => ({ name: `${label} ${index + 1}`, url, isImage: true }))} />;
  }

  // The Set keeps sections in the order of their first field and joins fields that share a title.
  // A section whose fields are all hidden gets no heading.
  return [...new Set(fields.map(field => field.section))].map(section => (
    <FieldGroup key={section} title={section}>
      <DetailGrid
        values={fields
          .filter(field => field.section === section)
          .map(field => [field.label, shown(field), field.type === 'long' || field.type === 'images'])}
      />
    </FieldGroup>
  ));
}
