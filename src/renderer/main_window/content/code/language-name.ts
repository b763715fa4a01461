/** By the words that people write behind the fence of a code block. */
const NAMES: Readonly<Record<string, string>> = {
  ...{ bash: "Shell", sh: "Shell", shell: "Shell", zsh: "Shell", console: "Shell" },
  ...{ c: "C", h: "C", cpp: "C++", "c++": "C++", hpp: "C++", cs: "C#", csharp: "C#", "c#": "C#" },
  ...{ css: "CSS", scss: "SCSS", sql: "SQL", xml: "XML", svg: "SVG", html: "HTML", json: "JSON" },
  ...{ docker: "Dockerfile", go: "Go", golang: "Go", graphql: "GraphQL", hs: "Haskell", ex: "Elixir" },
  ...{ javascript: "JavaScript", js: "JavaScript", jsx: "JavaScript", mjs: "JavaScript" },
  ...{ typescript: "TypeScript", ts: "TypeScript", tsx: "TypeScript", kt: "Kotlin", rs: "Rust" },
  ...{ latex: "LaTeX", tex: "LaTeX", make: "Makefile", md: "Markdown", nginx: "nginx", rb: "Ruby" },
  ...{ objc: "Objective-C", objectivec: "Objective-C", "objective-c": "Objective-C", php: "PHP" },
  ...{ powershell: "PowerShell", ps1: "PowerShell", py: "Python", python3: "Python", toml: "TOML" },
  ...{ ini: "INI", yaml: "YAML", yml: "YAML", csv: "CSV", text: "", txt: "", plaintext: "" },
};

/** Words that nobody knows are shown as they were written, such as a file's name. */
export function languageName(word: string): string {
  const known = Object.hasOwn(NAMES, word.toLowerCase()) ? NAMES[word.toLowerCase()] : undefined;
  return known ?? (/^[a-z]+$/.test(word) ? word[0]!.toUpperCase() + word.slice(1) : word);
}
