/** From now on these methods and properties throw, as those of Electron's destroyed objects do. */
export function refuseUse<Target extends object>(target: Target, methods: (keyof Target)[], properties: (keyof Target)[] = []) {
  const refuse = () => {
    throw new TypeError('Object has been destroyed');
  };
  for (const name of methods) Object.defineProperty(target, name, { value: refuse, configurable: true, writable: true });
  for (const name of properties) Object.defineProperty(target, name, { get: refuse, configurable: true });
}
