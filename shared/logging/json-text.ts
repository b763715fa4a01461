import { constructorName, serializeError } from "./serialize-error.ts";

/** JSON text of whatever a caller may log: errors keep their message and cycles are cut. */
export function toJsonText(value: unknown): string {
  const ancestors: unknown[] = [];
  return JSON.stringify(value, function (this: unknown, _name, member: unknown) {
    if (typeof member === "bigint") return member.toString();
    if (typeof member !== "object" || member === null) return member;
    while (ancestors.length > 0 && ancestors.at(-1) !== this) ancestors.pop();
    if (ancestors.includes(member)) return circularMarker(member);
    const plain = member instanceof Error ? serializeError(member) : member;
    ancestors.push(plain);
    return plain;
  });
}

export function circularMarker(value: object): string {
  return `[Circular ${constructorName(value) ?? "Object"}]`;
}
