type Members = Record<string, unknown>;

/** What stands at the end of the path, or undefined where a step is missing. */
export function getValueAtPath(root: object, path: readonly string[]): unknown {
  let current: unknown = root;
  for (const key of path) {
    if (current === null || current === undefined) return undefined;
    current = (current as Members)[key];
  }
  return current;
}

/** Changes the object in place and makes the missing records on the way. */
export function setValueAtPath(root: object, path: readonly string[], value: unknown): void {
  const last = path.at(-1);
  if (last === undefined) throw new Error("Path cannot be empty");
  let current = root as Members;
  for (const key of path.slice(0, -1)) {
    if (!Object.hasOwn(current, key) || current[key] === undefined) current[key] = {};
    current = current[key] as Members;
  }
  current[last] = value;
}
