import { useState } from 'react';

export function App() {
  const [price, setPrice] = useState('');
  const [discount, setDiscount] = useState('');
  const total = Number(price) * (1 - Number(discount) / 100);

  return (
    <main>
      <h1>折扣计算</h1>
      <form onSubmit={event => event.preventDefault()}>
        <label htmlFor="price">原价（元）</label>
        <input id="price" type="number" min="0" step="0.01" value={price} onChange={event => setPrice(event.target.value)} />
        <label htmlFor="discount">优惠（%）</label>
        <input id="discount" type="number" min="0" max="100" value={discount} onChange={event => setDiscount(event.target.value)} />
      </form>
      <p aria-live="polite">{price ? `应付 ${total.toFixed(2)} 元` : '输入原价后显示结果。'}</p>
    </main>
  );
}
