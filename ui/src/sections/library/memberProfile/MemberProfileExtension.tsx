/*
 * Shows member profile records as a grid of cards and lets users with canManageAll add or open
 * them. One request delivers the field configuration, the records and that permission. The
 * configuration supplies the headings and decides whether the page shows at all, and
 * summarizeProfileRecord turns each record into the content of its card. Opening a card or
 * pressing the add button sets one state value, from which the editor drawer is rendered.
 */
import { useState } from 'react';
import { type MemberProfileField, type MemberProfileRecord, memberProfileApi } from '../../../api/library';
import {
  AddIcon,
  activateOnEnterOrSpace,
  Box,
  Button,
  brandColor,
  EmptyBlock,
  fontSizes,
  LoadFailure,
  LoadingBlock,
  MemberAvatar,
  oneLine,
  PageHeader,
  panelRadius,
  uiColors,
  useRecord,
} from '../../../kit';
import { MemberProfileEditor, memberProfileData } from './MemberProfileEditor';
import { summarizeProfileRecord } from './profileValues';

/** The records that fill a team's extra profile fields. */
export function MemberProfileExtension() {
  const { value, error, loading, reload } = useRecord(memberProfileData, 'all', () => memberProfileApi.listMemberProfileRecords(), {
    failureText: '加载拓展资料失败',
  });
  // Undefined keeps the drawer closed, 'new' opens it without a record, and a record opens it for
  // editing that one.
  const [editing, setEditing] = useState<MemberProfileRecord | 'new'>();
  // The failure needs loading to be false, so a retry shows the loading block again. While a value
  // is present, an error does not replace the cards.
  if (!value) return error && !loading ? <LoadFailure onReload={reload} /> : <LoadingBlock height={280} />;

  // The defaults apply to undefined only, not to null. Without a config the field list is empty,
  // and the page ends at the check below.
  const { config = {}, records = [], canManageAll } = value;
  const { fields = [] } = config;
  // Only an explicit false switches the page off. An absent setting counts as enabled, provided
  // that at least one field is configured.
  if (config.enabled === false || fields.length === 0)
    return <EmptyBlock text="当前团队未开启拓展字段" hint="请在管理后台的场景配置中启用并配置字段" height={280} />;
  // The || operator also passes over an empty string, so a text left blank in the configuration
  // falls back to the next choice.
  const description = config.ownerMenuDescription || config.description;
  const addLabel = config.addButtonLabel || '添加拓展信息';
  const add = () => setEditing('new');

  return (
    <>
      <PageHeader
        level="section"
        title={config.ownerMenuTitle || config.title || '拓展资料'}
        description={description}
        sx={{ mt: -1, mb: 1 }}
        actions={
          canManageAll && (
            <Button variant="contained" startIcon={<AddIcon />} onClick={add}>
              {addLabel}
            </Button>
          )
        }
      />
      {records.length === 0 && (
        <EmptyBlock text="暂无拓展信息" {...(canManageAll && { hint: '点击右上角添加', actionText: addLabel, onAction: add })} />
      )}
      <Box
        sx={{
          display: 'grid',
          gap: 2,
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: 'repeat(2, minmax(0, 1fr))', md: 'repeat(3, minmax(0, 1fr))' },
        }}
      >
        {records.map(record => (
          <ProfileCard key={record.id} record={record} fields={fields} onOpen={canManageAll ? () => setEditing(record) : undefined} />
        ))}
      </Box>
      {editing && (
        <MemberProfileEditor
          record={editing === 'new' ? undefined : editing}
          fields={fields}
          addLabel={addLabel}
          description={description}
          onClose={() => setEditing(undefined)}
        />
      )}
    </>
  );
}

/**
 * Without onOpen the card is plain content, with no button role, tab stop, handlers or hover
 * style. With it, the key handler is needed because a box that only has the button role does not
 * react to Enter or Space by itself.
 */
function ProfileCard({ record, fields, onOpen }: { record: MemberProfileRecord; fields: MemberProfileField[]; onOpen?(): void }) {
  const { title, subtitle, avatarUrl, avatarLetter, lines } = summarizeProfileRecord(record, fields);
  return (
    <Box
      {...(onOpen && { role: 'button', tabIndex: 0, onClick: onOpen, onKeyDown: activateOnEnterOrSpace })}
      sx={{
        p: 2,
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        ...(onOpen && { cursor: 'pointer', '&:hover': { borderColor: brandColor.main } }),
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: lines.length > 0 ? 1.5 : 0 }}>
        <MemberAvatar name={avatarLetter} url={avatarUrl} size={40} />
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
          {subtitle && <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>{subtitle}</Box>}
        </Box>
      </Box>
      {lines.map(({ key, label, value }) => (
        <Box key={key} sx={{ display: 'flex', gap: 1 }}>
          <Box sx={{ ...oneLine, width: 84, flexShrink: 0, color: uiColors.muted }}>{label}</Box>
          <Box sx={{ minWidth: 0, overflowWrap: 'anywhere' }}>{value}</Box>
        </Box>
      ))}
    </Box>
  );
}
