import { type FormFile, operation } from '../contract';

export const feedbackTable = {
  uploadImage: operation('POST /api/feedback/images', (file: FormFile) => ({ form: { file } })).returns<{ id: string }>(),
  image: operation('GET /api/feedback/images/:id').takes<undefined>().returnsFile(),
  categories: operation('GET /api/feedback/categories'),
  list: operation('GET /api/feedback', (page: number = 1, search: string = '') => ({ query: { page, pageSize: 10, search } })),
  create: operation('POST /api/feedback'),
  vote: operation('POST /api/feedback/:id/vote', (id: string, vote: number, resolutionVersion: number) => ({
    path: { id },
    body: { vote, resolutionVersion },
  })),
};
