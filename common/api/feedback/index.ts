import { type FormFile, operation } from '../contract';

export const feedbackPageSize = 10;

export interface FeedbackCategory {
  id: string;
  label: string;
}

export interface FeedbackSubmission {
  /** An idempotency key: resending the same content repeats it, so the feedback is stored once. */
  eventId: string;
  platform: 'desktop';
  category: string;
  title: string;
  description: string;
  diagnostics: Record<string, unknown>;
  imageIds: string[];
}

export type FeedbackVote = 1 | -1;

export interface FeedbackItem {
  id: string;
  /** `error` for a problem that was recorded automatically. */
  source: string;
  category: string;
  categoryLabel?: string;
  status: 'pending' | 'processing' | 'resolved' | 'closed';
  title: string;
  description: string;
  images: { id: string }[];
  firstSeenAt: string;
  resolution?: string;
  /** Increases with each new resolution text; a vote applies to one version. */
  resolutionVersion: number;
  ownVote?: FeedbackVote;
}

export const feedbackTable = {
  uploadImage: operation('POST /api/feedback/images', (file: FormFile) => ({ form: { file } }))
    .unkeyed()
    .returns<{ id: string }>(),
  image: operation('GET /api/feedback/images/:id').takes<undefined>().returnsFile(),
  categories: operation('GET /api/feedback/categories').takes<undefined>().returns<{ items: FeedbackCategory[] }>(),
  list: operation('GET /api/feedback', (page: number = 1, search: string = '') => ({
    query: { page, pageSize: feedbackPageSize, search },
  })).returns<{ items: FeedbackItem[]; total: number }>(),
  create: operation('POST /api/feedback').takes<FeedbackSubmission>().unkeyed().returns<{ item: FeedbackItem }>(),
  vote: operation('POST /api/feedback/:id/vote', (id: string, vote: FeedbackVote, resolutionVersion: number) => ({
    path: { id },
    body: { vote, resolutionVersion },
  }))
    .unkeyed()
    .returns<object>(),
};
