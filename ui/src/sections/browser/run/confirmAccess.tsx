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
/** A file or folder, as the user reads what is done with it. */
const placeLines: Partial<Record<ComputerAccess['kind'], (access: ComputerAccess) => string>> = {
  upload: ({ text, site }) => `上传：${text}${site ? `（到 ${site}）` : ''}`,
  save: ({ text }) => `保存到：${text}`,
  path: ({ text }) => `脚本可以使用：${text}`,
};
const siteLines: typeof placeLines = {
  secret: ({ text }) => `密码将填写到 ${text}`,
  files: ({ text }) => `你选择的文件将上传到 ${text}`,
  site: ({ text }) => `将打开 ${text}`,
};

interface AccessReviewProps {
  access: readonly ComputerAccess[];
  trusted: boolean;
  onTrust(trusted: boolean): void;
}

/** Shows the scripts, the places for files and the sites that a skill brings along, with the check box that the user has to tick. */
export function AccessReview({ access, trusted, onTrust }: AccessReviewProps) {
  const scripts = access.filter(({ kind }) => kind === 'script');
  const [places, sites] = [placeLines, siteLines].map(lines => access.flatMap(one => lines[one.kind]?.(one) ?? []));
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
          <Caution>这个技能指定了这台电脑上的文件位置。执行时，会直接使用或上传其中的文件，或把文件保存到那里，请先核对。</Caution>
          <Box component="pre" sx={listLook}>
            {places.join('\n')}
          </Box>
        </>
      )}
      {sites.length > 0 && (
        <>
          <Caution>这个技能会用到你的密码或文件，请先核对它使用的网站。</Caution>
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

/** What the user has taught, or written in the editor, isn't asked about again; what stands in the flow's `stored` versions can be others' work. */
export async function trustOwnEdits(spec: BrowserSkillSpec, skillId: string, ...stored: BrowserSkillSpec[]) {
  const edited = { ...spec, meta: { ...spec.meta, skillId } };
  await qiwu?.browser.confirmEdits?.(JSON.stringify(edited), JSON.stringify(stored)).catch(() => {}); // the next run asks
}
