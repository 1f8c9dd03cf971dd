import { KitProviders } from '../kit';
import { StandaloneWorkflowEditorPage } from '../sections/browser/editor/StandaloneWorkflowEditorPage';

export function EditorWindow() {
  return (
    <KitProviders>
      <StandaloneWorkflowEditorPage />
    </KitProviders>
  );
}
