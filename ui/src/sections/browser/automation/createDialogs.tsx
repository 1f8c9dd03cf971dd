/*
 * Offers the ways to start a new skill: a guide that leads to recording, a form that creates one
 * from a name and an address, and a welcome panel for a team without skills. The guide and the
 * panel just report the user's choice through callbacks. The form does more: it checks the
 * address, creates the skill through the API and hands the result to the parent, which takes it
 * from there.
 */
import { useState } from 'react';
import { automationApi, type BrowserSkill, normalizeSiteUrl } from '../../../api/browser';
import {
  Box,
  Button,
  cleanTokens,
  DialogButtons,
  errorMessageOf,
  FormDialog,
  OverlayFrame,
  RecordIcon,
  Stack,
  stayOpen,
  Typography,
  useSave,
} from '../../../kit';
import { AssistantAvatar } from '../../../shared/assistant/AssistantAvatar';
import { TextInput } from '../editor/fields';
import { Note, panelFrame } from '../editor/panels';

/**
 * Starts no recording itself; confirming calls onRecord and leaves the rest to the parent.
 * Cancelling and closing the frame both end in onClose.
 */
export function QuickCreateDialog({ onRecord, onClose }: { onRecord(): void; onClose(): void }) {
  const footer = (
    <DialogButtons onCancel={onClose} onConfirm={onRecord}>
      去录制
    </DialogButtons>
  );
  return (
    <OverlayFrame title="录制网页操作，自动生成技能" icon={<RecordIcon color="error" />} width={520} onClose={onClose} footer={footer}>
      <Typography color="textSecondary">
        接下来会打开 AI 浏览器并开始记录。你只需要像平时一样完成一次网页操作，录制结束后系统会自动创建技能。
      </Typography>
      <Box component="ol" sx={{ mb: 0, pl: 3, lineHeight: 2 }}>
        <li>输入网址，打开需要操作的业务页面</li>
        <li>完整演示一遍需要自动完成的流程</li>
        <li>点击“完成录制”，系统自动保存为技能</li>
      </Box>
    </OverlayFrame>
  );
}

export function ManualCreateDialog({ onCreated, onClose }: { onCreated(skill: BrowserSkill): void; onClose(): void }) {
  // Kept outside the form values because the address is checked on submit, not while typing, so a
  // half-typed address isn't marked as wrong.
  const [addressError, setAddressError] = useState('');
  const save = useSave(
    'browser-skills',
    ({ name, url }: { name: string; url: string }, call) => automationApi.createManualBrowserSkill(name, url, call.requestKey),
    { failure: '创建技能失败', report: 'caller' },
  );
  // Returns the save outcome so that the form learns whether creation worked. onCreated runs on
  // success alone, since a failed outcome has no skill to hand over.
  async function create(form: { name: string; url: string }) {
    try {
      // Called for the error it throws on an address it can't accept. Its result isn't used, and
      // the save below gets the address as typed.
      normalizeSiteUrl(form.url);
    } catch (error) {
      setAddressError(errorMessageOf(error, '请输入有效的网站地址'));
      // Leaves before the save, so a refused address sends no request and the user's input stays
      // in place.
      return stayOpen;
    }
    const outcome = await save.run(form);
    if (outcome.ok) onCreated(outcome.value);
    return outcome;
  }
  // Both fields need more than blanks before submitting. The counter shows the trimmed length,
  // while maxLength counts every character typed: "  ab " reads 2/120 but uses 5 of the 120.
  return (
    <FormDialog
      title="手动创建自动化技能"
      subtitle="填写技能名称和需要打开的网站，创建后将在独立窗口中继续编辑流程。"
      width={520}
      start={{ name: '', url: '' }}
      ready={({ name, url }) => name.trim() !== '' && url.trim() !== ''}
      submitText="创建并编辑"
      busyText="创建中…"
      onSubmit={create}
      onClose={onClose}
    >
      {({ values, set }) => (
        <Stack spacing={2}>
          <TextInput
            label="自动化技能名称"
            placeholder="例如：批量下载订单报表"
            helperText={`${values.name.trim().length}/120`}
            value={values.name}
            onValueChange={name => set({ name })}
            slotProps={{ htmlInput: { maxLength: 120 } }}
          />
          <TextInput
            label="打开的网站地址"
            placeholder="https://example.com/orders"
            error={!!addressError}
            helperText={addressError || '未填写协议时，默认使用 https://'}
            value={values.url}
            onValueChange={url => {
              set({ url });
              // The error was about the previous address; clearing it also brings back the hint
              // about the default protocol, which shares the same line.
              setAddressError('');
            }}
            slotProps={{ htmlInput: { maxLength: 2048, inputMode: 'url' } }}
          />
        </Stack>
      )}
    </FormDialog>
  );
}

/**
 * The numbers are strings to keep their leading zero, and they serve as React keys, so they must
 * differ. WelcomePanel lays the entries out in four columns; a fifth would start a second row.
 */
const firstSteps = [
  ['01', '打开业务网页', '进入需要操作的业务平台，并完成登录。'],
  ['02', '开始录制', '点击“教 AI 操作网页”，演示一遍完整流程。'],
  ['03', '保存并试跑', '结束录制后保存技能，检查每个步骤。'],
  ['04', '交给梧宝', '允许梧宝使用后，在会话中可直接调用。'],
];

/** Shown while the team has no skills. */
export function WelcomePanel({ onCreate }: { onCreate(): void }) {
  return (
    <Stack spacing={1.5} sx={{ alignItems: 'center', py: 4, textAlign: 'center' }}>
      <AssistantAvatar size={56} />
      <Note>栖梧AI</Note>
      <Typography variant="h3">在这里创建第一个自动化技能</Typography>
      <Typography color="textSecondary">打开业务网页并演示一遍操作，就能把重复流程保存为技能，以后交给梧宝直接完成。</Typography>
      <Button variant="contained" onClick={onCreate}>
        去创建技能
      </Button>
      <Typography variant="subtitle1" component="h4" sx={{ pt: 3 }}>
        创建一次，在梧宝中随时调用
      </Typography>
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(4, 1fr)', gap: 1.5, textAlign: 'left' }}>
        {firstSteps.map(([number, title, text]) => (
          <Box key={number} sx={{ ...panelFrame, p: 2 }}>
            <Typography sx={{ fontWeight: 700, color: cleanTokens.color.brand }}>{number}</Typography>
            <Typography sx={{ fontWeight: 600 }}>{title}</Typography>
            <Note>{text}</Note>
          </Box>
        ))}
      </Box>
    </Stack>
  );
}
