/** What only programs need to know of a thing. */
const NAME_FOR_PROGRAMS = /^(?:id|type|kind|latitude|longitude)$|_id$/;
/** An address, or what ChatGPT calls something that it has found, such as "turn0product2". */
const TEXT_FOR_PROGRAMS = /^(?:https?:\/\/\S+|turn\d+[a-z]+\d+)$/;
const NAME_OF_FORMULA = /^math_/;

/**
 * Assistants have letters, recipes, products and much else shown by programs, which they hand an object of any kind.
 * This is all that it says, in its order, with a line for each object of a list, such as "200 g flour".
 */
export function readObject(value: unknown, isInList = false): string {
  if (typeof value === "number") return String(value);
  if (typeof value === "string") return TEXT_FOR_PROGRAMS.test(value.trim()) ? "" : value.trim();
  if (typeof value !== "object" || value === null) return "";
  const isList = Array.isArray(value);
  const parts = Object.entries(value).flatMap(([name, part]) => {
    const text = NAME_FOR_PROGRAMS.test(name) ? "" : readObject(part, isList);
    if (text === "") return [];
    return NAME_OF_FORMULA.test(name) ? `$$${text}$$` : text;
  });
  const isLine = isList ? value.every((item) => typeof item !== "object") : isInList;
  if (!isLine || parts.some((part) => part.includes("\n"))) return parts.join("\n");
  return parts.join(isList ? ", " : " ");
}
