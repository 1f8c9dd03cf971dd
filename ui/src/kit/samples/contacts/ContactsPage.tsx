/*
 * Shows the contacts in a table below a card that opens the reading dialog. The page itself has no
 * reload call: the ledger and the dialog's reading share the name 'contacts', and newly stored
 * contacts appear in the table after the dialog closes.
 */
import { useState } from 'react';
import { contactApi } from '../api';
import { AiEntryCard, DataTable, PersonnelContent, PersonnelPage, PersonnelPageHeader, readPage, useLedger } from '../kit';
import { CardReadingDialog } from './CardReadingDialog';

export function ContactsPage() {
  const ledger = useLedger('contacts', () => contactApi.list().then(answer => readPage(answer, 'contacts')), {});
  // The dialog is mounted only while this is true, so its component state starts afresh at each
  // opening.
  const [reading, setReading] = useState(false);
  return (
    <PersonnelPage>
      <PersonnelPageHeader title="通讯录" />
      <PersonnelContent>
        <AiEntryCard
          area="contacts"
          title="AI 识别名片"
          text="拍下名片，姓名、公司和电话自动填好"
          button="上传名片"
          onOpen={() => setReading(true)}
        />
        <DataTable
          ledger={ledger}
          columns={[
            { title: '姓名', dataIndex: 'name' },
            { title: '公司', dataIndex: 'company' },
            { title: '手机', dataIndex: 'mobile' },
          ]}
          empty={{ title: '还没有联系人' }}
        />
      </PersonnelContent>
      {reading && <CardReadingDialog onClose={() => setReading(false)} />}
    </PersonnelPage>
  );
}
