/*
 * Lists, creates and changes brands. Creation needs only a name, and an update sends just the
 * fields that change. There is no deletion here; `isActive` is the field that can switch a brand
 * off.
 */
import { operation } from '../contract';

export interface Brand {
  id: string;
  name: string;
  logoUrl: string;
  sortOrder: number;
  isActive: boolean;
}
export type BrandFields = Omit<Brand, 'id'>;

/** The team's brands. The knowledge library and the supply chain share them. */
export const brandsTable = {
  listBrands: operation('GET /api/enterprise/brands').takes<undefined>().returns<{ brands: Brand[] }>(),
  createBrand: operation('POST /api/enterprise/brands')
    .takes<Pick<Brand, 'name'> & Partial<BrandFields>>()
    .keyed()
    .returns<{ brand: Brand }>(),
  updateBrand: operation('PATCH /api/enterprise/brands/:id').takes<Partial<BrandFields>>().returns<{ brand: Brand }>(),
};
