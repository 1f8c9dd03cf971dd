/*
 * Demonstrates a detail drawer, an approval drawer with an employee picker on top, and an image
 * preview. One `open` value decides which overlay shows, so the detail drawer and the approval
 * form can never be open together. The image preview stands outside that state and is opened by a
 * direct call.
 */
import { useState } from 'react';
import {
  ApprovalOverlayHeader,
  ApprovalOverlaySection,
  Button,
  CalendarIcon,
  DetailGrid,
  EmployeePickerDialog,
  OverlayFrame,
  PageContainer,
  PageHeader,
  RecordBody,
  SideDrawer,
  Stack,
  StatusChip,
  useImagePreview,
  useRecord,
} from '..';

/**
 * Makes an image without a file. The SVG has to be encoded because a raw `#` in a colour such as
 * `#157A58` would start the URL's fragment and cut the picture off.
 */
const picture = (color: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720"><rect width="1280" height="720" fill="${color}"/></svg>`)}`;
const details: [string, string][] = [
  ['申请人', '欧阳明月'],
  ['所在部门', '研发中心 / 前端组 / 平台基础设施与开发者体验小组'],
  ['请假类型', '年假'],
  ['时长', '2 天'],
];

export default function Overlays() {
  // Undefined means that nothing is open. `picker` implies the approval form beneath it: the frame
  // stays mounted and is only hidden, and both closing and confirming the picker lead back to
  // `approval`.
  const [open, setOpen] = useState<'details' | 'approval' | 'picker'>();
  const { openImagePreview } = useImagePreview();
  // The record has a key only while the detail drawer is open; for the other states it is
  // undefined. The drawer's footer button stays disabled until `task.value` is there.
  const task = useRecord('sample-tasks', open === 'details' ? 'task' : undefined, async () => {
    await new Promise(done => setTimeout(done, 400));
    // Read at each load, after the 400 ms wait, so `api=down` shows the loading state first and
    // then the error in the drawer's body.
    if (new URLSearchParams(location.search).get('api') === 'down') throw new Error('任务已被删除，或者你没有查看它的权限');
    return details;
  });
  // Closes everything, the approval form included. The picker does not use it, since it must
  // return to the form it was opened from.
  const close = () => setOpen(undefined);
  return (
    <PageContainer>
      <PageHeader title="抽屉和预览" />
      <Stack direction="row" spacing={1} sx={{ flexWrap: 'wrap', rowGap: 1 }}>
        <Button variant="outlined" onClick={() => setOpen('details')}>
          任务详情
        </Button>
        <Button variant="outlined" onClick={() => setOpen('approval')}>
          审批单
        </Button>
        <Button
          variant="outlined"
          onClick={() =>
            openImagePreview({ presentation: 'screenshot', images: ['#157A58', '#1D4ED8'].map(color => ({ src: picture(color) })) })
          }
        >
          产品截图
        </Button>
      </Stack>
      <SideDrawer
        open={open === 'details'}
        title="整理 2025 年第一季度全部供应商的对账单并补齐缺少的发票"
        subtitle="创建于 03/05 09:07"
        onClose={close}
        footer={
          <Button variant="contained" disabled={!task.value}>
            完成任务
          </Button>
        }
      >
        <RecordBody record={task}>{values => <DetailGrid values={values} />}</RecordBody>
      </SideDrawer>
      {(open === 'approval' || open === 'picker') && (
        <OverlayFrame
          as="drawer"
          width={760}
          title="审批单"
          hidden={open === 'picker'}
          onClose={close}
          header={
            <ApprovalOverlayHeader
              title="年假申请"
              description="提交于 03/05 09:07"
              icon={<CalendarIcon />}
              status={<StatusChip label="审批中" />}
              closeLabel="关闭审批单"
              onClose={close}
            />
          }
          footer={
            <Button variant="contained" onClick={() => setOpen('picker')}>
              选择接替审批人
            </Button>
          }
        >
          <ApprovalOverlaySection title="申请内容" description="提交后不能修改">
            <DetailGrid values={details} />
          </ApprovalOverlaySection>
        </OverlayFrame>
      )}
      <EmployeePickerDialog
        open={open === 'picker'}
        title="选择接替审批人"
        multiple={false}
        onClose={() => setOpen('approval')}
        onConfirm={() => setOpen('approval')}
      />
    </PageContainer>
  );
}
