/*
 * Lists the applications a team has shared and leads each one towards a public listing. An
 * application is first shared, through the selection dialog or its card, and can then be
 * submitted. Submitting passes through two states: preparing offers the choice between the
 * assistant and filling in by hand, and draft opens the form once its data has loaded. Which
 * actions and texts a card shows depends on its sharing status and on listingStateOf.
 */
import { type ReactNode, useState } from 'react';
import type { DeveloperSaasApplication, SharedApplicationFilter } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  AddIcon,
  Box,
  Button,
  ClickableCard,
  ConfirmDialog,
  fontSizes,
  type Ledger,
  LedgerBody,
  ListPanel,
  NoticeAlert,
  OverlayFrame,
  oneLine,
  PageHeader,
  Stack,
  useSave,
} from '../../kit';
import { ApplicationSelectionDialog } from './ApplicationSelectionDialog';
import { ListingDialog, type ListingDraft, prepareListing } from './ListingDialog';
import { listingStateOf, reviewWarnings } from './listingRules';

/**
 * The last type argument describes extra: the number of applications for each filter, including
 * "all".
 */
export type SharedApplications = Ledger<
  DeveloperSaasApplication,
  { status: SharedApplicationFilter },
  Record<SharedApplicationFilter, number>
>;

interface SharedApplicationsViewProps {
  applications: SharedApplications;
  onOpenDetail(application: DeveloperSaasApplication): void;
  onOpenCodeDevelopment(): void;
  onRequestAiMarketplace(application: DeveloperSaasApplication): void;
}

export function SharedApplicationsView({
  applications,
  onOpenDetail,
  onOpenCodeDevelopment,
  onRequestAiMarketplace,
}: SharedApplicationsViewProps) {
  // A single state for both dialogs, so the notice replaces the selection and the two cannot be
  // open together.
  const [dialog, setDialog] = useState<'selection' | 'nothingToOpen'>();
  const [preparing, setPreparing] = useState<DeveloperSaasApplication>();
  // Set once prepareListing has succeeded, so the form does not open half filled. If loading
  // fails, the list stays as it was and the failure text is reported.
  const [draft, setDraft] = useState<ListingDraft>();
  // Serves the card button and the selection dialog. It publishes the release behind
  // latestVersion, so that version must exist; the card button is disabled without it.
  const share = useSave(
    'shared-applications',
    ({ sourceProjectId, latestVersion }: DeveloperSaasApplication, call) =>
      enterpriseApi.publishSaasApplicationVersion(
        { projectId: sourceProjectId, sourceReleaseId: latestVersion!.sourceReleaseId },
        call.requestKey,
      ),
    { idOf: ({ id }) => id, success: '应用已开放，现在可以提交公开上架', failure: '开放应用失败' },
  );
  const openListingForm = useSave([], async (application: DeveloperSaasApplication) => setDraft(await prepareListing(application)), {
    idOf: ({ id }) => id,
    failure: '应用分类加载失败',
  });

  // An application that is not ready offers sharing alone. Once it is ready, the detail can be
  // opened, and the listing rules decide whether submitting is possible.
  function actionsOf(application: DeveloperSaasApplication) {
    const { id, sharingStatus, latestVersion, marketplaceListingStatus } = application;
    // busy disables this button on every card while one application is being shared, but busyIds
    // changes the label just on the card concerned.
    if (sharingStatus !== 'ready')
      return (
        <Button variant="contained" disabled={share.busy || !latestVersion} onClick={() => share.run(application)}>
          {share.busyIds.has(id) ? '添加中…' : '添加为第三方 AI 应用'}
        </Button>
      );
    // After a rejection of the latest version, a disabled button tells the user to publish a new
    // version first.
    const { maySubmit, rejectedLatest } = listingStateOf(application);
    // An application that is already listed submits an update, so its button speaks of a new
    // version.
    const submitText = marketplaceListingStatus === 'listed' ? '提交新版审核' : '提交公开上架';
    return (
      <>
        <Button variant="outlined" color="inherit" onClick={() => onOpenDetail(application)}>
          查看详情
        </Button>
        {maySubmit && (
          <Button variant="contained" disabled={openListingForm.busy} onClick={() => setPreparing(application)}>
            {openListingForm.busyIds.has(id) ? '加载分类…' : submitText}
          </Button>
        )}
        {rejectedLatest && (
          <Button variant="outlined" disabled>
            请发布新版本后再提审
          </Button>
        )}
      </>
    );
  }

  // Undefined closes whichever of the two dialogs is open.
  const close = () => setDialog(undefined);
  const openButton = (
    <Button variant="contained" startIcon={<AddIcon />} onClick={() => setDialog('selection')}>
      开放应用
    </Button>
  );
  // A list emptied by a filter says so briefly, while a team without any shared application gets
  // the first steps. The selection dialog closes only when sharing succeeds, so a failed attempt
  // can be repeated there. When it finds no candidate, the notice appears if the count of shared
  // applications is zero or not yet known.
  return (
    <>
      <PageHeader level="section" title="我开放的应用" actions={openButton} />
      <LedgerBody ledger={applications} pager="pages" empty={narrowed => (narrowed ? { title: '这个状态下还没有应用' } : firstSteps)}>
        {rows => (
          <Stack spacing={1.5}>
            {rows.map(application => (
              <ApplicationCard key={application.id} application={application} actions={actionsOf(application)} />
            ))}
          </Stack>
        )}
      </LedgerBody>
      {dialog === 'selection' && (
        <ApplicationSelectionDialog
          confirming={share.busy}
          onConfirm={async candidate => (await share.run(candidate)).ok && close()}
          onNone={() => !applications.extra?.all && setDialog('nothingToOpen')}
          onClose={close}
        />
      )}
      {dialog === 'nothingToOpen' && <NothingToOpenNotice onOpenCodeDevelopment={onOpenCodeDevelopment} onClose={close} />}
      {preparing && (
        <PreparationChoice
          application={preparing}
          onAssistant={onRequestAiMarketplace}
          onByHand={openListingForm.run}
          onClose={() => setPreparing(undefined)}
        />
      )}
      {draft && <ListingDialog {...draft} onClose={() => setDraft(undefined)} />}
    </>
  );
}

/**
 * Shown for an empty list without a filter, where the reader still has to learn the whole
 * procedure.
 */
const firstSteps = {
  title: '还没有开放的应用',
  description: '完成开发者认证后，开放一个已正式发布的应用并提交审核，其他团队就能在应用广场添加它。',
};

/**
 * Shows the state, the versions and any warnings of one application. The buttons come from the
 * list, which holds the saves and dialogs they need.
 */
function ApplicationCard({ application, actions }: { application: DeveloperSaasApplication; actions: ReactNode }) {
  const { name, latestPublishedRelease, latestVersion, installationCount = 0 } = application;
  const ready = application.sharingStatus === 'ready';
  const { text, color } = listingStateOf(application);
  // Facts that do not apply become false and are filtered out. A ready application with v2 in
  // review, no listed version and no customer count gives "当前过审版本 —", "最新版本 v2", "审核中版本 v2" and "0
  // 位客户安装". Their different wording also lets the texts serve as keys.
  const facts = [
    `当前过审版本 ${application.marketplaceListingVersionDisplay || '—'}`,
    `最新版本 ${(latestPublishedRelease ?? latestVersion)?.displayVersion || '—'}`,
    application.marketplaceSubmissionStatus === 'pending' && `审核中版本 ${application.marketplaceSubmissionVersionDisplay}`,
    ready && `${installationCount} 位客户安装`,
  ].filter(fact => fact !== false);
  // Warnings about a review are left out until the application is ready, since it cannot be
  // submitted before that.
  return (
    <ListPanel component="article" aria-label={name} sx={{ p: 2 }}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        <Box sx={{ flex: '1 1 280px', minWidth: 0 }}>
          <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
            <Box title={name} sx={{ ...oneLine, fontSize: fontSizes.subtitle, fontWeight: 600 }}>
              {name}
            </Box>
            {text && (
              <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, flexShrink: 0, fontSize: fontSizes.caption, color }}>
                <Box sx={{ width: 6, height: 6, borderRadius: '50%', backgroundColor: 'currentColor' }} />
                {text}
              </Box>
            )}
          </Box>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', columnGap: 3, mt: 0.75, fontSize: 13, color: 'text.secondary' }}>
            {facts.map(fact => (
              <span key={fact}>{fact}</span>
            ))}
          </Box>
        </Box>
        {actions}
      </Box>
      {ready &&
        reviewWarnings(application).map(warning => (
          <NoticeAlert key={warning} severity="warning" sx={{ mt: 1.5 }}>
            {warning}
          </NoticeAlert>
        ))}
    </ListPanel>
  );
}

interface PreparationChoiceProps {
  application: DeveloperSaasApplication;
  onAssistant(application: DeveloperSaasApplication): void;
  onByHand(application: DeveloperSaasApplication): void;
  onClose(): void;
}

/**
 * Both choices receive the same application. The assistant is the page's callback, while filling
 * in by hand loads the draft for the listing form.
 */
function PreparationChoice({ application, onAssistant, onByHand, onClose }: PreparationChoiceProps) {
  const choices = [
    { title: '让 AI 帮我准备', text: '在 AI 编程中整理描述、介绍图和介绍页，经你确认后提交。', take: onAssistant },
    { title: '手动填写', text: '自己填写应用描述，上传头像和介绍图片。', take: onByHand },
  ];
  return (
    <OverlayFrame width="small" title="准备上架材料" subtitle={application.name} onClose={onClose}>
      <Stack spacing={1.5}>
        {choices.map(({ title, text, take }) => (
          <ClickableCard
            key={title}
            onClick={() => {
              // Closing comes first so that this overlay is gone before the next step opens. The
              // application is still at hand, because the handler holds it from this render.
              onClose();
              take(application);
            }}
          >
            <Box sx={{ fontWeight: 600 }}>{title}</Box>
            <Box sx={{ mt: 0.5, fontSize: fontSizes.caption, color: 'text.secondary' }}>{text}</Box>
          </ClickableCard>
        ))}
      </Stack>
    </OverlayFrame>
  );
}

/**
 * Confirming leads to the place where an application can be created, and cancelling returns to the
 * list.
 */
function NothingToOpenNotice({ onOpenCodeDevelopment, onClose }: { onOpenCodeDevelopment(): void; onClose(): void }) {
  return (
    <ConfirmDialog
      open
      appearance="notice"
      title="还没有可开放的应用"
      message="请先在 AI 编程中创建应用并完成正式发布，再回到这里开放给其他团队。"
      confirmText="前往 AI 编程"
      onConfirm={onOpenCodeDevelopment}
      onCancel={onClose}
    />
  );
}
