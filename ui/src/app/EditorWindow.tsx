import { EmptyState, KitProviders } from '../kit';

export function EditorWindow() {
  return (
    <KitProviders>
      <EmptyState title="流程编辑" description="你将在这里修改网页技能的每一步，并试着运行。" />
    </KitProviders>
  );
}
