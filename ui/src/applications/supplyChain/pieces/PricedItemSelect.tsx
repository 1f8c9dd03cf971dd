import { useRef } from 'react';
import { Box } from '../../../kit';
import { type Chosen, RecordSelect, type RecordSelectProps } from './RecordSelect';

type Item = Chosen<'items'> | undefined;

/**
 * The item of a line with a price. A chosen item brings its usual price, unless the user has left the field and typed another one while the
 * item was still being found or created.
 */
export function PricedItemSelect<Price>({
  price,
  usualPriceOf,
  onChange,
  ...select
}: Omit<RecordSelectProps<'items'>, 'resource' | 'onChange'> & {
  price: Price;
  usualPriceOf(item: Item): Price;
  onChange(item: Item, price: Price): void;
}) {
  const knownPrice = useRef(price);
  function take(item: Item) {
    const isTyped = price !== knownPrice.current;
    knownPrice.current = isTyped ? price : usualPriceOf(item);
    onChange(item, knownPrice.current);
  }
  return (
    <Box
      onFocus={() => {
        knownPrice.current = price;
      }}
    >
      <RecordSelect {...select} resource="items" onChange={take} />
    </Box>
  );
}
