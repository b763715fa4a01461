const RAW_NAMES = new Set([
  "dockerfile",
  "makefile",
  "gemfile",
  "rakefile",
  "procfile",
  ".env",
  ".gitignore",
]);
const RAW_EXTENSIONS = new Set(
  [
    "c cc cpp cs css csv dart ex exs go graphql h hpp hs html htm java jl js jsx json jsonl kt kts less log lua m",
    "mjs cjs ml mm php pl proto ps1 py r rb rs sass scala scss sh bash zsh fish sql srt swift svelte svg tex toml",
    "ts tsx tsv vb vue vtt wat xml yaml yml ini cfg conf properties env gradle tf ipynb bat cmd diff patch",
  ]
    .join(" ")
    .split(" "),
);

/** Whether the lines of a file count as they stand: its text is code, data or markup, not prose. */
export function isRawContentFile(name: string): boolean {
  const plainName = name.trim().toLowerCase();
  const extension = /\.([^.]+)$/.exec(plainName)?.[1] ?? "";
  return RAW_NAMES.has(plainName) || RAW_EXTENSIONS.has(extension);
}

/** Whether it holds prose without markup, or what was read out of a document. A text without such an ending may be a note. */
export const isPlainTextFile = (name: string): boolean =>
  /\.[a-z]\w*$/i.test(name) && !/\.(md|mdx|markdown)$/i.test(name);
