import { automationApi, type BrowserSkill } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { Box, NoticeAlert, RegionalLoading, Stack, Typography, useRecord } from '../../../kit';
import { confirmAccess } from '../run/confirmAccess';
import { BrowserWorkflowEditorDialog } from './BrowserWorkflowEditorDialog';

const load = (id: string) => automationApi.getBrowserSkill(id, { includeDraft: true });
async function runSpec(specJson: string) {
  if (!qiwu) return { ok: false, error: '桌面浏览器执行器不可用' };
  return (await confirmAccess(JSON.parse(specJson))) ? qiwu.browser.runWorkflowEditorSpec(specJson) : undefined;
}

/** The content of a window in which one skill is edited. */
export function StandaloneWorkflowEditorPage({ hash = location.hash }: { hash?: string }) {
  const skillId = new URLSearchParams(hash.split('?')[1]).get('skillId') || undefined;
  const { value: skill, loading, error, set } = useRecord('edited-browser-skill', skillId, load);

  function saved(next: BrowserSkill) {
    set(next);
    qiwu?.browser.notifyWorkflowEditorSaved({ skill: next }).catch(() => {}); // the library reloads the skill when it next opens
  }

  if (loading) return <RegionalLoading minHeight="100vh" label="正在加载流程编辑器" />;
  if (skill)
    return (
      <BrowserWorkflowEditorDialog
        key={skill.id}
        standalone
        skill={skill}
        onClose={() => void qiwu?.browser.closeWorkflowEditor()}
        onSaved={saved}
        onDebugStep={runSpec}
      />
    );
  return (
    <Box sx={{ display: 'grid', placeItems: 'center', width: '100%', height: '100vh', p: 3 }}>
      <Stack spacing={1.5} sx={{ width: '100%', maxWidth: 520 }}>
        <NoticeAlert severity="error">{skillId ? error || '技能不存在或已不可用' : '缺少要编辑的技能 ID'}</NoticeAlert>
        <Typography color="textSecondary">请关闭此窗口，回到自动化后重试。</Typography>
      </Stack>
    </Box>
  );
}
