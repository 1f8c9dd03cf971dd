import { randomUUID } from 'node:crypto';
import { feedbackTargetKey } from '../../../../common/api/collaboration';
import { type FeedbackItem, feedbackPageSize, feedbackTable } from '../../../../common/api/feedback';
import { company } from '../../company';
import { type Area, html, Refusal, Reply, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { notify } from '../notices';

type StoredFeedback = FeedbackItem & { userId: string; teamId: string; eventId: string; diagnostics: unknown };

/** Screenshots are stored separately from the public uploads, because only their sender may read them. */
interface Screenshot {
  id: string;
  userId: string;
  type: string;
  base64: string;
}

const categories = [
  { id: 'bug', label: '功能异常' },
  { id: 'suggestion', label: '功能建议' },
  { id: 'experience', label: '使用体验' },
  { id: 'other', label: '其他' },
];
const imageTypes = ['image/png', 'image/jpeg', 'image/webp'];

const shown = ({ userId: _user, teamId: _team, eventId: _event, diagnostics: _diagnostics, ...item }: StoredFeedback): FeedbackItem => item;

export const feedback: Area = kit => {
  const people = company(kit);
  const all = kit.records.list<StoredFeedback>('feedback');
  const screenshots = kit.records.list<Screenshot>('feedback-images');

  function screenshotOf(userId: string, id: string): Screenshot {
    const found = screenshots.find(entry => entry.id === id && entry.userId === userId);
    if (!found) throw new Refusal(404, '图片不存在', 'NOT_FOUND');
    return found;
  }

  kit.serve(feedbackTable, {
    categories(call) {
      people.caller(call);
      return { items: categories };
    },
    async uploadImage(call) {
      const { user } = people.caller(call);
      const file = call.form?.get('file');
      if (!(file instanceof Blob) || !imageTypes.includes(file.type)) throw new Refusal(400, '仅支持 PNG、JPG、WebP 图片', 'NOT_AN_IMAGE');
      if (file.size > 5 * 1024 * 1024) throw new Refusal(413, '单张图片不能超过 5MB', 'FILE_TOO_LARGE');
      const id = randomUUID();
      screenshots.push({ id, userId: user.id, type: file.type, base64: Buffer.from(await file.arrayBuffer()).toString('base64') });
      kit.records.save();
      return { id };
    },
    image(call) {
      const { type, base64 } = screenshotOf(people.caller(call).user.id, call.params.id);
      return new Reply(Buffer.from(base64, 'base64'), { headers: { 'content-type': type, 'x-content-type-options': 'nosniff' } });
    },
    list(call) {
      const { user } = people.caller(call);
      const mine = all.filter(item => item.userId === user.id && matches(call.filters.search, item.id, item.description));
      const { items, total } = pageOf(mine.map(shown), call, feedbackPageSize);
      return { items, total };
    },
    create(call) {
      const { user, team } = people.caller(call);
      const { eventId, category, title, description = '', diagnostics, imageIds = [] } = call.body;
      const first = all.find(item => item.userId === user.id && item.eventId === eventId);
      if (eventId && first) return { item: shown(first) };
      const categoryLabel = categories.find(({ id }) => id === category)?.label;
      if (!categoryLabel) throw new Refusal(400, '请选择反馈分类', 'INVALID');
      if (description.trim().length < 5) throw new Refusal(400, '反馈描述至少5个字', 'INVALID');
      const images = imageIds.map(id => ({ id: screenshotOf(user.id, id).id }));
      const sender = { userId: user.id, teamId: team.id, eventId, diagnostics, source: 'user', firstSeenAt: new Date().toISOString() };
      all.unshift({
        id: randomUUID(),
        ...sender,
        category,
        categoryLabel,
        title,
        description,
        images,
        status: 'pending',
        resolutionVersion: 0,
      });
      kit.records.save();
      return { item: shown(all[0]) };
    },
    vote(call) {
      const { user } = people.caller(call);
      const item = all.find(entry => entry.id === call.params.id && entry.userId === user.id);
      if (item?.status !== 'resolved') throw new Refusal(404, '反馈不存在或尚未处理', 'NOT_FOUND');
      if (call.body.resolutionVersion !== item.resolutionVersion) throw new Refusal(409, '优化说明已更新，请重新查看后再评价', 'OUTDATED');
      item.ownVote = call.body.vote === -1 ? -1 : 1;
      kit.records.save();
      return {};
    },
  });

  offerResolving(kit, all);
};

function offerResolving(kit: ServerKit, all: StoredFeedback[]) {
  kit.operator.section('意见反馈', () => {
    if (all.length === 0) return html`<p class="soft">还没有收到反馈。</p>`;
    const options = all.slice(0, 30).map(({ id, title }) => html`<option value="${id}">${title}</option>`);
    return html`<form method="post" action="/operator/feedback"><select name="id">${options}</select>
<input name="resolution" placeholder="优化说明" size="34" required><button>标记为已优化</button></form>`;
  });
  kit.operator.action('feedback', ({ id, resolution }) => {
    const item = all.find(entry => entry.id === id);
    if (!item || !resolution?.trim()) return '请选择反馈并填写优化说明';
    Object.assign(item, { status: 'resolved', resolution, resolutionVersion: item.resolutionVersion + 1, ownVote: undefined });
    const target = { targetAppKey: feedbackTargetKey, targetId: item.id };
    notify(kit, item.userId, {
      type: 'application_message',
      title: '你的反馈已优化',
      body: resolution,
      enterpriseId: item.teamId,
      ...target,
    });
    return '已记录优化说明并通知反馈人';
  });
}
