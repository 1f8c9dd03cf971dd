/*
 * Converts between a stored brand and the values of its form, and defines the form's fields. A
 * brand goes through toForm to fill the form and comes back through toPayload.
 */
import { codeTable, type FieldDefinition } from '../kit';
import type { Brand } from './brandApi';

export const brandStates = codeTable({ on: ['启用', 'success'], off: ['停用'] });
export const stateOf = (brand: Brand) => (brand.isActive ? 'on' : 'off');

/**
 * The single logo address becomes a list of none or one for the images field. The cast lets the
 * sort order be emptied to null, which toPayload stores as 0.
 */
export const toForm = (brand?: Brand) => ({
  logo: brand?.logoUrl ? [brand.logoUrl] : [],
  name: brand?.name ?? '',
  sortOrder: (brand?.sortOrder ?? 0) as number | null,
  state: brand ? stateOf(brand) : 'on',
});
export type BrandForm = ReturnType<typeof toForm>;
export const toPayload = ({ logo, name, sortOrder, state }: BrandForm) => ({
  logoUrl: logo[0] ?? '',
  name: name.trim(),
  sortOrder: sortOrder ?? 0,
  isActive: state === 'on',
});

export const brandFields: FieldDefinition<BrandForm>[] = [
  { key: 'logo', label: '品牌 Logo', type: 'images', category: 'supply-chain-brands', hint: '建议使用 1:1 透明底 Logo' },
  { key: 'name', label: '品牌名称', required: '请输入品牌名称' },
  { key: 'sortOrder', label: '排序值', type: 'number' },
  { key: 'state', label: '状态', type: 'select', options: brandStates.options, required: true },
];
