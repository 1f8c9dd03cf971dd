/*
 * Offers two dialogs for a single unit of an asset: one edits its value, code and availability,
 * the other shows its history as a timeline. The edit dialog converts the unit to form values on
 * the way in and to changes on the way out, with the conversions and checks kept in assetUnits.
 * The history dialog loads its records by unit id and leaves loading and failure display to
 * RecordBody.
 */
import type { AssetLifecycleRecord, AssetUnit } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import {
  Box,
  Button,
  EmptyState,
  type FieldDefinition,
  FormDialog,
  FormHelperText,
  findInList,
  fontSizes,
  formatBeijingMinute,
  NumberTextField,
  OverlayFrame,
  RecordBody,
  Switch,
  ToneChip,
  uiColors,
  useRecord,
  useSave,
} from '../../kit';
import { AssetImageStrip } from './AssetImages';
import { assetUnitStatusView, toUnitChanges, toUnitForm, type UnitForm, unitProblemsOf } from './assetUnits';

/**
 * A function and not a constant, because the availability switch depends on the unit's state. When
 * locked, the switch still shows its value but can't be changed, and a hint says why; value and
 * code stay editable.
 */
const unitFields = (locked: boolean): FieldDefinition<UnitForm>[] => [
  {
    key: 'unitValue',
    label: '资产价值',
    placeholder: '例如：5999',
    control: field => <NumberTextField {...field} maxDecimals={2} />,
  },
  { key: 'unitCode', label: '单件编号', placeholder: '例如：LT-20260825-001', maxLength: 80 },
  {
    key: 'isAvailable',
    label: '是否可用',
    control: ({ value, onChange }) => (
      <Box>
        <Box component="label" sx={{ display: 'inline-flex', alignItems: 'center', gap: 1 }}>
          <Switch checked={value} disabled={locked} onChange={(_, on) => onChange(on)} />
          是否可用：{value ? '可用' : '不可用'}
        </Box>
        {locked && <FormHelperText>归还审批中的资产暂不能调整可用状态。</FormHelperText>}
      </Box>
    ),
  },
];

/**
 * Finds the unit by id in its asset's paged list, asking for 100 units a page, which is why the
 * asset's id is needed as well.
 */
const readUnit = (assetId: string, id: string) => findInList(id, page => assetApi.listAssetUnits(assetId, { page, pageSize: 100 }));

/**
 * The starting values and the stored ones both pass through toUnitForm, so they have the same
 * shape. The lock is taken from the unit passed in, not from the copy read later.
 */
export function AssetUnitEditDialog({ assetId, unit, onClose }: { assetId: string; unit: AssetUnit; onClose(): void }) {
  const save = useSave('assets', (form: UnitForm) => assetApi.updateAssetUnit(unit.id, toUnitChanges(form)), {
    success: '资产单件已更新',
    failure: '资产单件更新失败',
  });
  return (
    <FormDialog
      title={`编辑第 ${unit.serialNo} 件资产`}
      closeLabel="关闭单件编辑"
      width="small"
      start={toUnitForm(unit)}
      stored={{ read: () => readUnit(assetId, unit.id).then(toUnitForm) }}
      fields={unitFields(unit.status === 'pending_return')}
      problemsOf={unitProblemsOf}
      problemsAs="field"
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

export function AssetUnitHistoryDialog({ unit, onClose }: { unit: AssetUnit; onClose(): void }) {
  // A reply without a lifecycle becomes an empty list, which the timeline shows as its empty state
  // and not as a failure.
  const history = useRecord('assets', unit.id, async id => (await assetApi.getAssetUnitLifecycle(id)).lifecycle ?? []);
  return (
    <OverlayFrame
      title={`第 ${unit.serialNo} 件历史`}
      status={<ToneChip {...assetUnitStatusView(unit)} />}
      closeLabel="关闭资产历史"
      onClose={onClose}
      footer={close => (
        <Button variant="outlined" color="inherit" onClick={close}>
          关闭
        </Button>
      )}
    >
      <RecordBody record={history} failureTitle="生命周期加载失败">
        {records => <AssetLifecycleTimeline records={records} />}
      </RecordBody>
    </OverlayFrame>
  );
}

/** A unit's history, in the given order. */
function AssetLifecycleTimeline({ records }: { records: AssetLifecycleRecord[] }) {
  // Below, a giver is shown only together with a receiver: both names give "A → B", a receiver
  // alone gives "B", and a giver alone gives no line.
  if (records.length === 0) return <EmptyState compact title="暂未生成生命周期记录。" />;
  return (
    <Box component="ol" sx={{ m: 0, p: 0, listStyle: 'none' }}>
      {records.map(({ id, actionLabel, fromUserName, toUserName, remark, images, createdAt }) => (
        <Box component="li" key={id} sx={timelineStep}>
          <Box sx={{ fontWeight: 600 }}>{actionLabel}</Box>
          {toUserName && <Box>{fromUserName ? `${fromUserName} → ${toUserName}` : toUserName}</Box>}
          {remark && <Box sx={{ whiteSpace: 'pre-wrap', color: uiColors.muted }}>{remark}</Box>}
          {images?.length > 0 && (
            <Box sx={{ my: 0.75 }}>
              <AssetImageStrip images={images} title={`${actionLabel}凭证`} />
            </Box>
          )}
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{formatBeijingMinute(createdAt)}</Box>
        </Box>
      ))}
    </Box>
  );
}

/**
 * The offsets line up the dot and the connecting line. The dot spans 3 to 12 pixels, so its centre
 * is 7.5, the middle of a 1 pixel line at 7. The dot ends at 16 from the top and the line starts
 * at 20; it runs 3 past the step, to 4 above the next dot at 7. Changing the dot's size or place
 * means adjusting these together. The last step has no line.
 */
const timelineStep = {
  position: 'relative',
  pl: 3,
  pb: 2.5,
  overflowWrap: 'anywhere',
  '&:last-of-type': { pb: 0 },
  '&::before': {
    content: '""',
    position: 'absolute',
    left: 3,
    top: 7,
    width: 9,
    height: 9,
    borderRadius: '50%',
    backgroundColor: 'primary.main',
  },
  '&:not(:last-of-type)::after': {
    content: '""',
    position: 'absolute',
    left: 7,
    top: 20,
    bottom: -3,
    width: '1px',
    backgroundColor: uiColors.border,
  },
} as const;
