/*
 * Connects the procurement, production and sales route tables to the functions that work on the
 * books. Handlers obtain the books through behindMenu, which ties reading and changing to one
 * menu; the decision on an inspection picks its menu from the goods' source. Reads return a
 * summary, an item or a page, and changes run their work inside the store's change call and return
 * the result as the item. The business rules lie in the imported modules, so handlers do little
 * more than pass on the id and the body.
 */
import { procurementTable, productionTable, salesTable } from '../../../../common/api/supplyChain';
import type { Call, ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { type Books, found } from './books';
import type { BooksStore } from './booksStore';
import * as production from './production';
import * as purchasing from './purchasing';
import * as sales from './sales';

/** The requested page of the rows that match the status and keyword filters. */
function listed<Row extends { status: string }>(rows: Row[], call: Pick<Call, 'query'>, textsOf?: (row: Row) => string[]) {
  const [status, keyword] = [call.query.get('status'), call.query.get('keyword')];
  // An absent or empty status lets each row pass. Lists that give no texts ignore the keyword
  // altogether.
  const fitting = rows.filter(row => (!status || row.status === status) && (!textsOf || matches(keyword, ...textsOf(row))));
  return pageOf(fitting, call);
}

/** Read and change handlers guarded by one menu; a change returns its record as `item`. */
const behindMenu = (store: BooksStore, menu: 'procurement' | 'production' | 'sales') => ({
  read: (call: Pick<Call, 'token'>) => store.read(call, menu),
  change: <Item>(call: Pick<Call, 'token'>, work: (books: Books) => Item) => ({ item: store.change(call, [menu], work) }),
});

export function serveProcurement(kit: ServerKit, store: BooksStore): void {
  // One menu covers the handlers below, except for the decision on an inspection, which chooses
  // its own.
  const { read, change } = behindMenu(store, 'procurement');
  kit.serve(procurementTable, {
    getProcurementSummary: call => ({ summary: purchasing.procurementSummary(read(call)) }),
    listPurchaseOrders: call => listed(read(call).purchaseOrders, call, order => [order.purchaseOrderNo, order.supplierName]),
    getPurchaseOrder: call => ({ item: purchasing.purchaseOrder(read(call), call.params.id) }),
    createPurchaseOrder: call => change(call, books => purchasing.createPurchaseOrder(books, call.body)),
    submitPurchaseOrder: call => change(call, books => purchasing.submitPurchaseOrder(books, call.params.id)),
    closePurchaseOrder: call => change(call, books => purchasing.closePurchaseOrder(books, call.params.id, call.body.reason)),
    createPurchaseReceipt: call => change(call, books => purchasing.receiveGoods(books, call.params.id, call.body)),
    listPurchaseReceipts(call) {
      // Receipts are stored inside their orders. Flattening builds a new array, so the sort below
      // leaves the orders' own lists alone.
      const receipts = read(call).purchaseOrders.flatMap(order => order.receipts);
      // Sorted by number as text, highest first, before the page is cut.
      receipts.sort((one, other) => other.receiptNo.localeCompare(one.receiptNo));
      return listed(receipts, call);
    },
    addPurchasePaymentPlan: call => change(call, books => purchasing.addPaymentPlan(books, call.params.id, call.body)),
    createPaymentRecord: call => change(call, books => purchasing.pay(books, call.body)),
    // Filters by the inspection's result, which listed does not know, and therefore cuts the page
    // itself.
    listQualityInspections(call) {
      const { result } = call.filters;
      const inspections = purchasing.incomingInspections(read(call)).filter(inspection => !result || inspection.result === result);
      return pageOf(inspections, call);
    },
    // Inspections of purchased and of produced goods share this route, so the menu to check
    // depends on the record.
    decideQualityInspection(call) {
      // Read without naming a menu, because the right one is known only once the source is. The
      // read yields nothing but the source type; the decision itself runs under the menu chosen
      // next.
      const { sourceType } = found(store.read(call).inspections, call.params.id, '质检单');
      // Shadows the outer change on purpose: using that one would demand the procurement menu for
      // goods from production.
      const { change } = behindMenu(store, sourceType === 'PRODUCTION' ? 'production' : 'procurement');
      return change(call, books => purchasing.decideOnGoods(books, call.params.id, call.body));
    },
    listPurchaseReturns: call => listed(read(call).purchaseReturns, call),
  });
}

export function serveProduction(kit: ServerKit, store: BooksStore): void {
  const { read, change } = behindMenu(store, 'production');
  // Adds the inspections within the same change, so that the response to a completion already
  // shows the inspection that it raised. The added state goes into a copy, and the stored order
  // stays as the work left it.
  const changeOrder = (call: Pick<Call, 'token'>, work: (books: Books) => Books['productionOrders'][number]) =>
    change(call, books => production.withInspections(books, work(books)));
  kit.serve(productionTable, {
    getProductionSummary: call => ({ summary: production.productionSummary(read(call)) }),
    listProductionOrders: call => listed(read(call).productionOrders, call, order => [order.productionOrderNo, order.itemNameSnapshot]),
    getProductionOrder(call) {
      // One read serves both calls, so the order and its inspections come from the same books.
      const books = read(call);
      return { item: production.withInspections(books, production.productionOrder(books, call.params.id)) };
    },
    createProductionOrder: call => changeOrder(call, books => production.createProductionOrder(books, call.body)),
    releaseProductionOrder: call => changeOrder(call, books => production.releaseOrder(books, call.params.id)),
    // The action is passed on as it was sent; moveMaterials answers an unknown one with a 404.
    runProductionMaterialAction: call =>
      changeOrder(call, books => production.moveMaterials(books, call.params.id, call.params.action, call.body)),
    completeProductionOrder: call => changeOrder(call, books => production.completeOrder(books, call.params.id, call.body)),
    closeProductionOrder: call => changeOrder(call, books => production.closeOrder(books, call.params.id, call.body.reason)),
    cancelProductionOrder: call => changeOrder(call, books => production.cancelOrder(books, call.params.id, call.body.reason)),
    listProductionExceptions: call => listed(read(call).productionExceptions, call),
    // Uses the plain change because the result is an exception, not an order with completions.
    resolveProductionException: call => change(call, books => production.resolveException(books, call.params.id, call.body)),
  });
}

export function serveSales(kit: ServerKit, store: BooksStore): void {
  const { read, change } = behindMenu(store, 'sales');
  kit.serve(salesTable, {
    getSalesSummary: call => ({ summary: sales.salesSummary(read(call)) }),
    listSalesOrders: call => listed(read(call).salesOrders, call, order => [order.salesOrderNo, order.externalId, order.customerName]),
    getSalesOrder: call => ({ item: sales.salesOrder(read(call), call.params.id) }),
    createSalesOrder: call => change(call, books => sales.createSalesOrder(books, call.body)),
    // One route serves the different order actions; the name in the path is handed to actOnOrder
    // along with the reason.
    runSalesOrderAction: call => change(call, books => sales.actOnOrder(books, call.params.id, call.params.action, call.body.reason)),
    createSalesShipment: call => change(call, books => sales.ship(books, call.params.id, call.body)),
    listSalesShipments: call => listed(sales.allShipments(read(call)), call),
    // Searches the same collection that the list of shipments shows, so an id from that list can
    // be opened here.
    getSalesShipment: call => ({ item: found(sales.allShipments(read(call)), call.params.id, '发货单') }),
    createSalesReturn: call => change(call, books => sales.takeBack(books, call.body)),
    listSalesReturns: call => listed(read(call).salesReturns, call),
  });
}
