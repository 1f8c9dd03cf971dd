import { useState } from 'react';
import { authApi, enterpriseApi, type IndustryCategory, type TeamProfile } from '../../api';
import { useAppRoot } from '../../host/root';
import {
  Avatar,
  Box,
  Button,
  brandColor,
  CameraIcon,
  cardTokens,
  cleanTokens,
  EmptyState,
  failingWith,
  IconButton,
  LoadFailure,
  MenuItem,
  PageHeader,
  RegionalLoading,
  Spinner,
  Stack,
  TextField,
  toast,
  toBeijingValue,
  uiColors,
  useChanges,
  useInstantSwitch,
  useOverStored,
  useRecord,
  useSave,
  useUnsavedEdits,
} from '../../kit';
import { captionLook, Rows, rowLook, SettingSwitchRow, Titled } from './settingsControls';
import { useImageUpload } from './useImageUpload';

const companySizes: Record<string, string> = { micro: '20 人以下', small: '20–99 人', medium: '100–499 人', large: '500 人以上' };

interface Loaded {
  enterprise: TeamProfile;
  canEdit: boolean;
  industries: IndustryCategory[];
}

export function EnterpriseInfoSection() {
  const { enterpriseId } = useAppRoot().session;
  const { value, error, reload, set } = useRecord('team-profile', enterpriseId, async (): Promise<Loaded> => {
    const industries = enterpriseApi.listIndustryCategories().catch(() => ({ categories: [] })); // the rest can be edited without them
    const profile = await enterpriseApi.getProfile().catch(failingWith('加载企业信息失败'));
    return { ...profile, industries: (await industries).categories };
  });
  if (!value) return error ? <LoadFailure title={error} onReload={reload} /> : <RegionalLoading label="正在加载设置" />;
  if (!value.enterprise) return <EmptyState title="暂无企业信息" description="企业资料暂不可用，请稍后重新进入。" />;
  return <ProfileForm key={enterpriseId} {...value} onSaved={enterprise => set({ ...value, enterprise })} />;
}

/** The stored industry is a sub-industry, or a top-level industry without sub-industries. */
function toForm({ name = '', logoUrl = '', industryCategoryIds = [], publicLibraryEnabled }: TeamProfile, industries: IndustryCategory[]) {
  const choices = industries.flatMap(top =>
    (top.children?.length ? top.children : [top]).map(({ id }) => ({ topIndustry: top.id, industry: id })),
  );
  const chosen = choices.find(({ industry }) => industryCategoryIds.includes(industry));
  return { name, logoUrl, publicLibraryEnabled: publicLibraryEnabled !== false, topIndustry: '', industry: '', ...chosen };
}

const labels: Partial<Record<string, string>> = {
  name: '企业名称',
  logoUrl: '企业标志',
  topIndustry: '所属行业',
  industry: '细分行业',
  publicLibraryEnabled: '品牌公开资料库',
};

function ProfileForm({ enterprise, canEdit, industries, onSaved }: Loaded & { onSaved(profile: TeamProfile): void }) {
  const { updateSession } = useAppRoot();
  const [form, setForm] = useState(() => toForm(enterprise, industries));
  const { changed, settle } = useChanges(form);
  useUnsavedEdits(changed);
  const set = (change: Partial<typeof form>) => setForm(now => ({ ...now, ...change }));
  const saveTeamProfile = useSave(
    'team-profile',
    async ({ name, logoUrl, industry, publicLibraryEnabled }: typeof form) => {
      // An industry that the list lacks isn't shown, so it stays.
      const industryCategoryIds = industry ? [industry] : enterprise.industryCategoryIds;
      const answer = await enterpriseApi.updateProfile({
        name: name.trim(),
        industryCategoryIds,
        publicLibraryEnabled,
        logoUrl: logoUrl || undefined,
      });
      onSaved(answer.enterprise);
      const stored = toForm(answer.enterprise, industries);
      setForm(stored);
      settle(stored);
      await authApi.getMe().then(updateSession, () => {}); // the profile is saved even if the session refresh fails
    },
    { success: '已保存', failure: '保存失败' },
  );
  const upload = useImageUpload('enterprise-logo', '上传失败');
  const [opened, setOpened] = useState(form);
  const { layOver, busy: merging } = useOverStored();
  async function submit() {
    if (form.topIndustry && !form.industry) return toast.error('请选择细分行业');
    const merged = await layOver(opened, form, {
      read: async () => toForm((await enterpriseApi.getProfile()).enterprise, industries),
      labelOf: ([name]) => labels[name],
      textOf: value => industries.flatMap(top => [top, ...(top.children ?? [])]).find(({ id }) => id === value)?.name,
    });
    if (!merged) return;
    setForm(merged.value);
    setOpened(merged.current);
    await saveTeamProfile.run(merged.value);
  }
  const subIndustriesOf = (id: string) => industries.find(top => top.id === id)?.children ?? [];
  const select = (label: string, value: string, choices: IndustryCategory[], onChange: (id: string) => void) => (
    <TextField
      select
      fullWidth
      label={label}
      value={value}
      disabled={!canEdit || saveTeamProfile.busy}
      onChange={event => onChange(event.target.value)}
      slotProps={{ inputLabel: { shrink: true } }}
    >
      {choices.map(({ id, name }) => (
        <MenuItem key={id} value={id}>
          {name}
        </MenuItem>
      ))}
    </TextField>
  );

  return (
    <Stack spacing={2} inert={saveTeamProfile.busy || merging}>
      <PageHeader heading="h2" title="企业信息" />
      <Logo
        url={form.logoUrl}
        name={form.name.trim() || enterprise.name}
        canEdit={canEdit}
        busy={upload.busy}
        onPick={() => upload.pick(logoUrl => set({ logoUrl }))}
      />
      <TextField
        label="企业名称"
        value={form.name}
        disabled={!canEdit}
        onChange={event => set({ name: event.target.value })}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: 160 } }}
      />
      {industries.length === 0 ? (
        <TextField
          disabled
          label="所属行业"
          placeholder="暂无可选行业"
          helperText="后台未配置该场景的行业分类，暂时无法选择"
          slotProps={{ inputLabel: { shrink: true } }}
        />
      ) : (
        <Stack direction="row" spacing={2}>
          {select('所属行业', form.topIndustry, industries, id =>
            set({ topIndustry: id, industry: subIndustriesOf(id).length > 0 ? '' : id }),
          )}
          {subIndustriesOf(form.topIndustry).length > 0 &&
            select('细分行业', form.industry, subIndustriesOf(form.topIndustry), industry => set({ industry }))}
        </Stack>
      )}
      <Facts profile={enterprise} />
      <SettingSwitchRow
        label="品牌公开资料库"
        desc={canEdit ? '开启后，企业负责人和管理员可浏览、加入和公开品牌资料库（保存后生效）' : '仅企业负责人可修改'}
        checked={form.publicLibraryEnabled}
        disabled={!canEdit}
        onChange={publicLibraryEnabled => set({ publicLibraryEnabled })}
      />
      {canEdit && <InstantSwitches />}
      {canEdit ? (
        <Button
          variant="contained"
          size="large"
          disabled={saveTeamProfile.busy || merging || upload.busy || !form.name.trim()}
          onClick={submit}
        >
          {saveTeamProfile.busy ? '保存中…' : '保存企业信息'}
        </Button>
      ) : (
        <Box sx={captionLook}>仅团队管理员可修改团队信息。</Box>
      )}
    </Stack>
  );
}

interface LogoProps {
  url: string;
  name: string;
  canEdit: boolean;
  busy: boolean;
  onPick(): void;
}

function Logo({ url, name, canEdit, busy, onPick }: LogoProps) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 3 }}>
      <Box sx={{ position: 'relative' }}>
        <Avatar
          variant="rounded"
          src={url || undefined}
          alt="企业 Logo"
          sx={{ width: 64, height: 64, fontSize: 26, color: brandColor.main, backgroundColor: cleanTokens.color.brandSoft }}
        >
          {[...name][0]}
        </Avatar>
        {canEdit && (
          <IconButton
            aria-label="更换企业 Logo"
            disabled={busy}
            onClick={onPick}
            sx={{
              position: 'absolute',
              top: -8,
              right: -10,
              width: 26,
              height: 26,
              border: cardTokens.border,
              '&, &:hover': { backgroundColor: uiColors.surface },
            }}
          >
            {busy ? <Spinner placement="inline" /> : <CameraIcon sx={{ fontSize: 15 }} />}
          </IconButton>
        )}
      </Box>
      <Titled title="企业 Logo">{canEdit ? '点击头像右上角相机图标更换企业 Logo' : '仅企业负责人可修改企业 Logo'}</Titled>
    </Box>
  );
}

function Facts({ profile: { contactName, contactPhone, companySize = '', status, createdAt } }: { profile: TeamProfile }) {
  const facts = {
    联系人: contactName,
    联系电话: contactPhone,
    企业规模: companySizes[companySize] ?? companySize,
    状态: status === 'active' ? '正常' : status,
    创建时间: createdAt && toBeijingValue(createdAt, 'date'),
  };
  return (
    <Rows>
      {Object.entries(facts).map(([label, value]) => (
        <Box key={label} sx={{ ...rowLook, justifyContent: 'space-between', py: 1 }}>
          <Box sx={{ color: 'text.secondary' }}>{label}</Box>
          {value || '—'}
        </Box>
      ))}
    </Rows>
  );
}

/** Switches that save at once. Each appears when the server reports it as available. */
function InstantSwitches() {
  const archive = useRecord('knowledge-archive', 'own', () => enterpriseApi.getAiKnowledgeArchive());
  const promotion = useRecord('member-promotion', 'own', async () => {
    const { ambassador } = await enterpriseApi.getAmbassadorMe();
    if (ambassador?.level !== 'gold' || ambassador.status !== 'active') return null;
    return enterpriseApi.getMemberAmbassadorPermissionStatus().catch(() => ({ enabled: false }));
  });
  const switches = useInstantSwitch(['knowledge-archive', 'member-promotion'], (id, on) =>
    id === 'archive' ? saveArchive(on) : savePromotion(on),
  );
  const promoting = !!promotion.value && switches.shown('promotion', promotion.value.enabled);
  return (
    <>
      {archive.value?.eligibility.eligible && (
        <SettingSwitchRow
          label="AI 资料库沉淀"
          desc="开启后每天凌晨自动分析成员与 AI 助手的对话，把有价值的知识、资料沉淀进「企业AI资料库」（低风险内容自动入库，消耗算力）"
          checked={switches.shown('archive', archive.value.enabled)}
          onChange={on => switches.turn('archive', on)}
        />
      )}
      {promotion.value && (
        <SettingSwitchRow
          label="成员推广权限"
          desc={promoting ? '关闭后，团队成员的推广成员身份会被禁用' : '开启后，团队成员会自动成为你的代理成员'}
          checked={promoting}
          onChange={on => switches.turn('promotion', on)}
        />
      )}
    </>
  );
}

async function saveArchive(on: boolean) {
  const { enabled } = await enterpriseApi.updateAiKnowledgeArchive(on);
  toast.success(enabled ? '已开启自动沉淀' : '已关闭');
  return enabled;
}

async function savePromotion(on: boolean) {
  const {
    enabled,
    createdCount = 0,
    enabledCount = 0,
    disabledUpdatedCount = 0,
  } = await enterpriseApi.updateMemberAmbassadorPermissions(on);
  toast.success(on ? `已开启 ${createdCount + enabledCount} 人` : `已关闭 ${disabledUpdatedCount} 人`);
  return enabled;
}
