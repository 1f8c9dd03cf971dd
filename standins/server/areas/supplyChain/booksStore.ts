import type { SupplyChainMenuKey } from '../../../../common/api/supplyChain';
import { teamSeeds } from '../../companySeed';
import type { Call, ServerKit } from '../../kit';
import { teamBrands } from '../brands';
import { supplyChainAccess } from './access';
import { type Books, emptyBooks } from './books';
import { seedBooks } from './seed';

type Request = Pick<Call, 'token'>;

/** Gives a request access to its team's books. When no menu is named, any user of the application is allowed. */
export function createBooksStore(kit: ServerKit) {
  const access = supplyChainAccess(kit);
  const brands = teamBrands(kit);

  const withoutBrands = ({ brands: _shared, ...own }: Books) => own;
  const stored = (team: { id: string }) =>
    kit.records.list(`supply-chain/${team.id}`, () => {
      const books = emptyBooks(brands.all(team));
      if (team.id === teamSeeds[0].id) seedBooks(books);
      kit.records.save();
      return [withoutBrands(books)];
    });
  const booksOf = (team: { id: string }): Books => ({ ...stored(team)[0], brands: brands.all(team) });

  return {
    access,
    read: (call: Request, ...menus: SupplyChainMenuKey[]): Books => booksOf(access.enter(call, ...menus).team),

    /** Works on a copy, which replaces the books only if the whole change succeeds. */
    change<Result>(call: Request, menus: SupplyChainMenuKey[], work: (books: Books) => Result): Result {
      const { team } = access.enter(call, ...menus);
      const books = structuredClone(booksOf(team));
      const result = work(books);
      stored(team)[0] = withoutBrands(books);
      brands.all(team).splice(0, Infinity, ...books.brands);
      kit.records.save();
      return result;
    },
  };
}
export type BooksStore = ReturnType<typeof createBooksStore>;
