/*
 * Edits an offer template in a drawer, creating one when no `template` is given. The starting
 * values and the stored ones read later both pass through `toForm`, so that they have the same
 * shape and can be set against each other field by field. Labels and plain text make those fields
 * readable.
 */
import type { HrOfferTemplate } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import { FormDialog, findInList, RichTextField, TextField, useSave } from '../../../../kit';
import { offerVariables, plainTextOf } from '../offerTemplates';
import { EditorSection } from '../pieces';

/**
 * Leaves out the id, so the form holds only what can be edited. A new template starts with an
 * empty paragraph as its content.
 */
const toForm = (template?: HrOfferTemplate) => ({ title: template?.title ?? '', contentHtml: template?.contentHtml ?? '<p></p>' });
/**
 * Fetches all templates and picks one by its id.
 */
const readTemplate = (id: string) => findInList(id, async () => ({ items: (await enterpriseApi.listHrOfferTemplates()).templates }));
const labels: Partial<Record<string, string>> = { title: '模板标题', contentHtml: '模板内容' };

export function OfferTemplateEditor({ template, onClose }: { template?: HrOfferTemplate; onClose(): void }) {
  const save = useSave(
    'hr-offer-templates',
    ({ title, contentHtml }: Omit<HrOfferTemplate, 'id'>, call) => {
      // Trimmed as in `problemsOf`: ` Offer ` is stored as `Offer`, and a title of spaces alone is
      // refused.
      const fields = { title: title.trim(), contentHtml };
      // Wrapping the template gives it the shape that the update callback reads as
      // `stored.template.id`; for a new one the first argument is undefined.
      return call.store(
        template && { template },
        key => enterpriseApi.createHrOfferTemplate(fields, key),
        stored => enterpriseApi.updateHrOfferTemplate(stored.template.id, fields),
      );
    },
    { failure: '保存失败' },
  );
  return (
    <FormDialog
      as="drawer"
      width={920}
      title={template ? '编辑 Offer 模板' : '添加 Offer 模板'}
      subtitle="创建招聘 Offer 的可复用邮件内容"
      closeLabel="关闭"
      start={toForm(template)}
      stored={
        template && {
          read: () => readTemplate(template.id).then(toForm),
          labelOf: ([name]) => labels[name],
          textOf: value => plainTextOf(String(value)),
        }
      }
      problemsOf={({ title }) => [!title.trim() && ['title', '请填写模板名称']]}
      problemsAs="field"
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <>
          <EditorSection title="模板信息">
            <TextField {...form.field('title')} label="模板标题" required placeholder="例如：正式录用 Offer" />
          </EditorSection>
          <EditorSection title="模板内容">
            <RichTextField
              {...form.field('contentHtml')}
              name="模板内容"
              placeholder="请输入模板内容…"
              blockFormats
              variables={offerVariables}
              minHeight={420}
            />
          </EditorSection>
        </>
      )}
    </FormDialog>
  );
}
