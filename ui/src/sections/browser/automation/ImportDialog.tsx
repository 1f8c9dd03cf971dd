/*
 * Takes a pasted skill package through two screens: a text box that parses it, then a form where
 * the user names the skill, reviews its computer access and imports it. The parsed skill in state
 * decides which screen shows, so clearing it leads back to the text, which the outer component
 * still holds. Importing sends the skill under the chosen name. When the skill asks for computer
 * access, a successful import also passes the user's consent to the desktop host.
 */
import { useState } from 'react';
import { computerAccessOf } from '../../../../../common/skill/computerAccess';
import { type PackagedSkill, parseSkillPackage } from '../../../../../common/skill/skillPackage';
import { textOf } from '../../../../../common/skill/values';
import { automationApi } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { Box, DialogButtons, errorMessageOf, FormDialog, NoticeAlert, OverlayFrame, Stack, Typography, useSave } from '../../../kit';
import { TextInput } from '../editor/fields';
import { Note } from '../editor/panels';
import { AccessReview } from '../run/confirmAccess';

const title = '导入网页技能';

/** Imports a pasted package as a personal skill. */
export function ImportDialog({ onClose }: { onClose(): void }) {
  const [text, setText] = useState('');
  const [error, setError] = useState('');
  // Stays undefined while parsing fails, because parseSkillPackage then throws before setSkill
  // runs and Review is never drawn without a skill.
  const [skill, setSkill] = useState<PackagedSkill>();
  if (skill) return <Review skill={skill} onBack={() => setSkill(undefined)} onClose={onClose} />;

  function parse() {
    try {
      setSkill(parseSkillPackage(text).skill);
    } catch (failure) {
      setError(errorMessageOf(failure, '无法识别技能包'));
    }
  }
  // Blanks alone keep the button disabled, though the frame below already counts them as unsaved
  // text.
  const footer = (
    <DialogButtons disabled={!text.trim()} onConfirm={parse}>
      解析技能包
    </DialogButtons>
  );
  return (
    <OverlayFrame title={title} unsaved={text !== ''} onClose={onClose} footer={footer}>
      <Stack spacing={2}>
        <Typography color="textSecondary">粘贴对方通过“复制技能给他人”生成的完整内容。解析不会执行网页操作。</Typography>
        <TextInput
          label="技能包内容"
          autoFocus
          multiline
          minRows={8}
          maxRows={14}
          placeholder="粘贴包含 QIWU 网页技能包的整段内容"
          value={text}
          onValueChange={typed => {
            setText(typed);
            // The message belongs to the text that was parsed, so it goes as soon as that text
            // changes.
            setError('');
          }}
        />
        {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
      </Stack>
    </OverlayFrame>
  );
}

function Review({ skill, onBack, onClose }: { skill: PackagedSkill; onBack(): void; onClose(): void }) {
  // An empty list starts the form as trusted, hides the access review and skips the consent call.
  // With an entry in it, the user has to give trust before the form is ready.
  const access = computerAccessOf(skill.spec);
  const save = useSave('browser-skills', (name: string, call) => automationApi.importBrowserSkill({ ...skill, name }, call.requestKey), {
    success: '技能已导入',
    report: 'caller',
  });
  // Consent goes out with the whole spec as JSON, so the spec is copied with the id that the
  // import returned. The call isn't awaited and its failure doesn't undo the import; without a
  // desktop host nothing is sent.
  function confirm(skillId: string) {
    const imported = { ...skill.spec, meta: { ...skill.spec.meta, skillId } };
    qiwu?.browser.confirmAccess(JSON.stringify(imported), access).catch(() => {}); // the first run asks again
  }
  // A name of 150 characters starts out cut to 120, since maxLength on the input limits typing but
  // not a value set by code.
  return (
    <FormDialog
      title={title}
      start={{ name: textOf(skill.name).slice(0, 120), trusted: access.length === 0 }}
      ready={({ name, trusted }) => trusted && name.trim() !== ''}
      submitText="确认导入"
      busyText="导入中…"
      leftCommands={[{ label: '上一步', onClick: onBack }]}
      onSubmit={async ({ name }) => {
        // The name is trimmed for saving, while ready refuses one made of blanks. Consent has to
        // wait for this outcome, because the skill's id comes from it.
        const outcome = await save.run(name.trim());
        if (outcome.ok && access.length > 0) confirm(outcome.value.id);
        return outcome;
      }}
      onClose={onClose}
    >
      {({ values, set }) => (
        <Stack spacing={2}>
          <NoticeAlert role="status">技能包解析成功</NoticeAlert>
          <TextInput
            label="导入后的技能名称"
            value={values.name}
            onValueChange={name => set({ name })}
            slotProps={{ htmlInput: { maxLength: 120 } }}
          />
          <Box>
            <Typography>{`网站：${textOf(skill.siteOrigin) || '未指定'}`}</Typography>
            <Typography>{`流程节点：${skill.spec.steps.length} 个`}</Typography>
            <Note>将保存为你的个人技能，不覆盖现有同名技能，也不会自动执行。</Note>
          </Box>
          {access.length > 0 && <AccessReview access={access} trusted={values.trusted} onTrust={trusted => set({ trusted })} />}
        </Stack>
      )}
    </FormDialog>
  );
}
