/*
 * Takes pictures of business cards through upload, recognition, correction and storing. The file
 * intake feeds the reading, which sends the uploaded addresses with the user's note to the service
 * and turns the answer into editable drafts.
 */
import { contactApi } from '../api';
import { AiIntakeDialog, uploadFileByCredential, useAiReading, useFileIntake } from '../kit';
import { contactFields, toForm, toPayload } from './contactForm';
export function CardReadingDialog({ onClose }: { onClose(): void }) {
  const files = useFileIntake({
    upload: file => uploadFileByCredential(file, 'business-cards'),
    accept: 'image/*',
    max: 10,
    when: 'asked',
  });
  // Contacts become drafts through toForm and go back through toPayload.
  const reading = useAiReading('contacts', files, {
    read: ({ files, note }) =>
      contactApi
        .readCards({ urls: files.map(file => file.fileUrl), note })
        .then(answer => ({ drafts: answer.contacts.map(toForm), warnings: answer.warnings })),
    // Stores one contact per call, so a refused name concerns that draft alone and the others can
    // still be stored.
    store: contact => contactApi.create(toPayload(contact)),
    nothingFound: '没有识别出联系人，可以补充说明后重试',
    failure: '名片识别失败',
  });
  return (
    <AiIntakeDialog
      reading={reading}
      title="AI 识别名片"
      dropTitle="拖入、粘贴或选择名片照片"
      fields={contactFields}
      nameOf={contact => contact.name}
      captionOf={contact => contact.company || '公司待补充'}
      newDraft={() => toForm({ name: '', company: '', mobile: '', met: '' })}
      chooseText="选择照片"
      onClose={onClose}
    />
  );
}
