/*
 * Shows one store in a drawer, with its balance requirements. The row from the list fills the
 * header immediately while the full record loads, and the balance section waits for that record.
 * Each requirement is then drawn as its own box, coloured by its status.
 */
import { type StoreBalanceRequirement, type StoreRecord, storesApi } from '../../api/stores';
import {
  Box,
  Button,
  FieldGroup,
  fontSizes,
  OverlayFrame,
  panelRadius,
  RecordBody,
  semanticTones,
  ToneChip,
  Typography,
  uiColors,
  useRecord,
} from '../../kit';
import { StoreAvatar } from './StoreAvatar';
import { requirementStatuses, storeAmountText, storeStatuses } from './storeTexts';

/**
 * Without `onEdit` the drawer has no footer and is read-only.
 */
export function StoreDetail({ listed, onEdit, onClose }: { listed: StoreRecord; onEdit?(store: StoreRecord): void; onClose(): void }) {
  // Uses the name `stores`, the same one under which the edit dialog saves, which ties this record
  // to those edits.
  const record = useRecord('stores', listed.id, id => storesApi.getStore(id));
  // Falls back to the listed row until the record has a value. The edit button passes on whichever
  // of the two is current.
  const store = record.value ?? listed;
  // The balance section reads only the loaded record, never the listed row. The row keys include
  // the index, because requirements may lack a code or share a label.
  return (
    <OverlayFrame
      as="drawer"
      width="small"
      title="店铺详情"
      onClose={onClose}
      footer={
        onEdit && (
          <Button variant="contained" onClick={() => onEdit(store)}>
            编辑店铺
          </Button>
        )
      }
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: 3 }}>
        <StoreAvatar avatarUrl={store.avatarUrl} storeName={store.storeName} />
        <Box sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
          <b>{store.storeName}</b>
          <Typography component="p" variant="caption" color="textSecondary">
            {store.platformName}
          </Typography>
        </Box>
        <ToneChip table={storeStatuses} code={store.storeStatus} />
      </Box>
      <FieldGroup title="余额检查">
        <RecordBody record={record} minHeight={160}>
          {({ finance: { balanceRequirements, currencyCode } }) =>
            balanceRequirements.length === 0 ? (
              <Typography color="textSecondary">这家店铺没有余额要求。</Typography>
            ) : (
              balanceRequirements.map((requirement, index) => (
                <RequirementRow
                  key={`${requirement.code || requirement.label}-${index}`}
                  requirement={requirement}
                  currency={currencyCode}
                />
              ))
            )
          }
        </RecordBody>
      </FieldGroup>
    </OverlayFrame>
  );
}

/**
 * The status is taken as delivered and not worked out from the amounts: a balance of 80 against a
 * required 100 is marked only if the status says `insufficient`.
 */
function RequirementRow({ requirement, currency }: { requirement: StoreBalanceRequirement; currency: string }) {
  const { label, status, balanceAmount, requiredAmount } = requirement;
  // Any other status keeps the neutral border and no background; the chip alone then tells them
  // apart.
  const { border, light } = status === 'insufficient' ? semanticTones.error : { border: uiColors.border, light: undefined };
  // The captions double as keys, and their order in the object puts the balance on the left and
  // the minimum on the right.
  return (
    <Box
      role="group"
      aria-label={label}
      sx={{ mb: 1, p: 1.5, border: `1px solid ${border}`, borderRadius: panelRadius, backgroundColor: light }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: 1, fontSize: fontSizes.caption }}>
        <b>{label}</b>
        <ToneChip table={requirementStatuses} code={status} />
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr' }}>
        {Object.entries({ 余额: balanceAmount, 最低要求: requiredAmount }).map(([caption, amount]) => (
          <div key={caption}>
            <Typography component="p" variant="caption" color="textSecondary">
              {caption}
            </Typography>
            {storeAmountText(amount, currency)}
          </div>
        ))}
      </Box>
    </Box>
  );
}
