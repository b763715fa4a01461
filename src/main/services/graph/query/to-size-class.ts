/** About how much something is, for records that must not tell exactly. */
export function toSizeClass(count: number): "0" | "1" | "2-10" | "11-100" | "101+" {
  if (count <= 0) return "0";
  if (count === 1) return "1";
  if (count <= 10) return "2-10";
  return count <= 100 ? "11-100" : "101+";
}
