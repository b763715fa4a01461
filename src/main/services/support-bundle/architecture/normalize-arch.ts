const ARCHITECTURES: Readonly<Record<string, string>> = {
  arm64: "arm64",
  aarch64: "arm64",
  x64: "x64",
  amd64: "x64",
  x8664: "x64",
  ia32: "ia32",
  x86: "ia32",
  i386: "ia32",
  arm: "arm",
  arm32: "arm",
};

/** The usual name of an architecture. Unknown ones stay as they are. */
export function normalizeArch(name: string | null | undefined): string | undefined {
  const given = name?.trim();
  if (!given) return undefined;
  const key = given.toLowerCase().replace(/[\s_-]/g, "");
  return Object.hasOwn(ARCHITECTURES, key) ? ARCHITECTURES[key] : given;
}
