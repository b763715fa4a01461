/**
 * A copy of the same class with other values in some fields. What was given stays as it is: it may be frozen, or belong
 * to someone else.
 */
export function cloneWithOverrides<Value>(value: Value, overrides: Readonly<Record<string, unknown>>): Value {
  if (typeof value !== "object" || value === null) return value;
  const copy = Object.create(Object.getPrototypeOf(value));
  for (const key of Reflect.ownKeys(value)) {
    if (typeof key === "string" && Object.hasOwn(overrides, key)) continue;
    Object.defineProperty(copy, key, readProperty(value, key));
  }
  for (const [key, override] of Object.entries(overrides)) {
    Object.defineProperty(copy, key, {
      value: override,
      writable: true,
      enumerable: true,
      configurable: true,
    });
  }
  return copy;
}

// A getter may read what only the original has, so its current value is copied.
function readProperty(owner: object, key: string | symbol): PropertyDescriptor {
  const property = Object.getOwnPropertyDescriptor(owner, key)!;
  if ("value" in property) return property;
  const { enumerable = false, configurable = true } = property;
  return { value: property.get?.call(owner), writable: true, enumerable, configurable };
}
