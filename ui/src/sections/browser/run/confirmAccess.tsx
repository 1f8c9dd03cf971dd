import { useState } from 'react';
import type { ComputerAccess } from '../../../../../common/skill/computerAccess';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { qiwu } from '../../../host/desktop';
import { askWith, Box, Checkbox, DialogButtons, FormControlLabel, OverlayFrame, Stack, uiColors } from '../../../kit';
import { Caution, panelFrame } from '../editor/panels';

const listLook = {
  ...panelFrame,
  ...{ m: 0, p: 1.5, fontSize: 12, whiteSpace: 'pre-wrap', overflowWrap: 'anywhere', backgroundColor: uiColors.canvas },
} as const;
const placeLabels = { upload: '上传', save: '保存到' };

interface AccessReviewProps {
  access: readonly ComputerAccess[];
  trusted: boolean;
  onTrust(trusted: boolean): void;
}

/** Shows the scripts, the places for files and the sites for passwords that a skill brings along, with the check box that the user has to tick. */
export function AccessReview({ access, trusted, onTrust }: AccessReviewProps) {
  const scripts = access.filter(({ kind }) => kind === 'script');
  const places = access.flatMap(({ kind, text }) => (kind === 'upload' || kind === 'save' ? [`${placeLabels[kind]}：${text}`] : []));
  const sites = access.flatMap(({ kind, text }) => (kind === 'secret' ? [`密码将填写到 ${text}`] : []));
  return (
    <>
      {scripts.length > 0 && (
        <Caution>{`这个技能包含 ${scripts.length} 段 Python 脚本。执行时，脚本可以用你的权限读写这台电脑上的文件，请先核对内容。`}</Caution>
      )}
      {scripts.map(({ text }, index) => (
        <Box key={index} component="pre" sx={listLook}>
          {text}
        </Box>
      ))}
      {places.length > 0 && (
        <>
          <Caution>这个技能指定了这台电脑上的文件位置。执行时，会直接上传其中的文件，或把文件保存到那里，请先核对。</Caution>
          <Box component="pre" sx={listLook}>
            {places.join('\n')}
          </Box>
        </>
      )}
      {sites.length > 0 && (
        <>
          <Caution>这个技能会把你的密码填写到网站上，请先核对网址。</Caution>
          <Box component="pre" sx={listLook}>
            {sites.join('\n')}
          </Box>
        </>
      )}
      <FormControlLabel
        label={access.length === scripts.length ? '我已核对并信任这些脚本' : '我已核对并信任这些内容'}
        control={<Checkbox size="small" checked={trusted} onChange={event => onTrust(event.target.checked)} />}
      />
    </>
  );
}

/**
 * Asks before a flow runs scripts, takes or saves files by its own decision, or gives a password to a site, unless this user has confirmed
 * that on this computer before. Returns false if the user refuses.
 */
export async function confirmAccess(spec: BrowserSkillSpec): Promise<boolean> {
  const specJson = JSON.stringify(spec);
  const access = (await qiwu?.browser.unconfirmedAccess?.(specJson)) ?? [];
  if (access.length === 0) return true;
  const isTrusted = await askWith<true>(end => <ConfirmAccessDialog access={access} end={end} />);
  if (isTrusted) await qiwu?.browser.confirmAccess(specJson, access);
  return isTrusted === true;
}

function ConfirmAccessDialog({ access, end }: Pick<AccessReviewProps, 'access'> & { end(trusted?: true): void }) {
  const [trusted, setTrusted] = useState(false);
  const footer = (
    <DialogButtons disabled={!trusted} onCancel={() => end()} onConfirm={() => end(true)}>
      继续执行
    </DialogButtons>
  );
  return (
    <OverlayFrame title="执行前请核对" onClose={() => end()} footer={footer}>
      <Stack spacing={2}>
        <AccessReview access={access} trusted={trusted} onTrust={setTrusted} />
      </Stack>
    </OverlayFrame>
  );
}

/** What the user has taught, written or imported isn't asked about again. */
export async function trustOwnFlow(spec: BrowserSkillSpec, skillId?: string) {
  const own = { ...spec, runtime: { defaults: spec.params }, ...(skillId && { meta: { ...spec.meta, skillId } }) };
  await qiwu?.browser.confirmAccess?.(JSON.stringify(own)).catch(() => {}); // the next run asks
}
