/*
 * Serves each team's brand list and keeps names unique within a team. Both write handlers pass the
 * access check first, which also yields the team, then put the body through one validation step
 * before the team's records change. The list comes back in ascending sortOrder, whatever order the
 * records are held in.
 */
import { type Brand, type BrandFields, brandsTable } from '../../../../common/api/brands';
import { company } from '../../company';
import { type Area, Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { supplyChainAccess } from '../supplyChain/access';

const seeds = { qinglan: '青岚', shanye: '山野茶事', chaxiaoman: '茶小满' };

/** The brands of each team, for the areas whose records refer to them. */
export const teamBrands = (kit: ServerKit) =>
  teamRecords<Brand>(kit, 'brands', '品牌', {
    seed: () =>
      Object.entries(seeds).map(([key, name], sortOrder) => ({ id: `brand-${key}`, name, logoUrl: '', sortOrder, isActive: true })),
  });

/** Every member sees the brands; changing them takes the supply chain's menu. */
export const brands: Area = kit => {
  const people = company(kit);
  const access = supplyChainAccess(kit);
  const rows = teamBrands(kit);

  // Sent fields win over stored ones and defaults fill the rest, so an update may send only what
  // changes. The duplicate test skips stored by identity, which lets a brand keep its own name. A
  // sortOrder of '2.7' becomes 2, and 'abc' becomes 0.
  function checked(team: { id: string }, sent: Partial<BrandFields> = {}, stored?: Brand): BrandFields {
    const { name = '', logoUrl = '', sortOrder = 0, isActive = true } = { ...stored, ...sent };
    if (!name.trim()) throw new Refusal(400, '请输入品牌名称', 'INVALID');
    if (rows.all(team).some(brand => brand !== stored && brand.name === name.trim())) throw new Refusal(400, '品牌名称已存在', 'DUPLICATE');
    return { name: name.trim(), logoUrl, sortOrder: Math.trunc(Number(sortOrder)) || 0, isActive };
  }

  kit.serve(brandsTable, {
    // Copied first, because sort reorders an array in place.
    listBrands: call => ({ brands: [...rows.all(people.caller(call).team)].sort((one, other) => one.sortOrder - other.sortOrder) }),
    createBrand(call) {
      const { team } = access.enter(call, 'brands');
      return { brand: rows.add(team, checked(team, call.body)) };
    },
    updateBrand(call) {
      const { team } = access.enter(call, 'brands');
      return { brand: rows.change(team, call.params.id, checked(team, call.body, rows.find(team, call.params.id))) };
    },
  });
};
