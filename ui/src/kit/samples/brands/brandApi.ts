/** Brands of goods, in memory. */
export interface Brand {
  id: string;
  name: string;
  logoUrl: string;
  sortOrder: number;
  isActive: boolean;
}

/**
 * The first two brands start active and the third inactive, so both states appear in the list.
 */
let brands: Brand[] = ['栖梧', '云溪智能装备制造（杭州）有限公司自有品牌', 'ABC 工业'].map((name, index) => ({
  id: `b${index + 1}`,
  name,
  logoUrl: '',
  sortOrder: index,
  isActive: index < 2,
}));
/**
 * The argument is evaluated before the delay, so the answer shows the state at the time of the
 * call. Changes replace the array and its records, which keeps that snapshot intact.
 */
const answer = async <Value>(value: Value): Promise<Value> => {
  await new Promise(done => setTimeout(done, 120));
  return structuredClone(value);
};

export const brandApi = {
  list: () => answer({ brands }),
  async update(id: string, change: Partial<Omit<Brand, 'id'>>) {
    brands = brands.map(brand => (brand.id === id ? { ...brand, ...change } : brand));
    return answer(brands.find(brand => brand.id === id)!);
  },
  async create(brand: Omit<Brand, 'id'>) {
    // Names are compared exactly, including case.
    if (brands.some(({ name }) => name === brand.name)) throw Object.assign(new Error(`品牌“${brand.name}”已存在`), { status: 409 });
    // Counting gives unique ids because brands are never removed: after three comes b4.
    const created = { ...brand, id: `b${brands.length + 1}` };
    brands = [...brands, created];
    return answer(created);
  },
};
