/*
 * Maps the words that people write for a language to a display name and a function that fetches
 * its grammar. Nothing is fetched when this module loads: each grammar sits behind its own dynamic
 * import until its load function is called. Languages that several words lead to are constants, so
 * that those words share one object, and the others are written straight into the map.
 */
import type { LanguageFn } from "highlight.js";

/**
 * The shape of a grammar's module: highlight.js has the grammar as its default export.
 */
type Load = () => Promise<{ default: LanguageFn }>;

interface Language {
  /**
   * More than a label: highlight-code.ts registers the grammar under this name in lower case. Two
   * languages with different grammars must therefore never have names that differ only in case.
   */
  readonly name: string;
  readonly load: Load;
}

/**
 * The import is written out in each call and not built from the name, because a bundler needs the
 * literal path to find the grammar.
 */
const language = (name: string, load: Load): Language => ({ name, load });

/**
 * The word "shell" leads here too, so it gets the Bash grammar and not the one for recorded
 * sessions.
 */
const BASH = language("Shell", () => import("highlight.js/lib/languages/bash"));
const C = language("C", () => import("highlight.js/lib/languages/c"));
const CPP = language("C++", () => import("highlight.js/lib/languages/cpp"));
const CSHARP = language("C#", () => import("highlight.js/lib/languages/csharp"));
const DOCKERFILE = language("Dockerfile", () => import("highlight.js/lib/languages/dockerfile"));
const ELIXIR = language("Elixir", () => import("highlight.js/lib/languages/elixir"));
const GO = language("Go", () => import("highlight.js/lib/languages/go"));
const HASKELL = language("Haskell", () => import("highlight.js/lib/languages/haskell"));
/**
 * One grammar serves both formats. The word "ini" gets a copy with its own name, which is then
 * registered separately.
 */
const INI = language("TOML", () => import("highlight.js/lib/languages/ini"));
/**
 * Also covers "jsx" and "mjs", which have no entry of their own.
 */
const JAVASCRIPT = language("JavaScript", () => import("highlight.js/lib/languages/javascript"));
const KOTLIN = language("Kotlin", () => import("highlight.js/lib/languages/kotlin"));
const LATEX = language("LaTeX", () => import("highlight.js/lib/languages/latex"));
const MAKEFILE = language("Makefile", () => import("highlight.js/lib/languages/makefile"));
const MARKDOWN = language("Markdown", () => import("highlight.js/lib/languages/markdown"));
/**
 * The XML grammar under the name for "html". The words "svg", "vue" and "xml" get copies that
 * differ only in name and share the load function.
 */
const MARKUP = language("HTML", () => import("highlight.js/lib/languages/xml"));
const OBJECTIVE_C = language("Objective-C", () => import("highlight.js/lib/languages/objectivec"));
const POWERSHELL = language("PowerShell", () => import("highlight.js/lib/languages/powershell"));
const PYTHON = language("Python", () => import("highlight.js/lib/languages/python"));
const RUBY = language("Ruby", () => import("highlight.js/lib/languages/ruby"));
const RUST = language("Rust", () => import("highlight.js/lib/languages/rust"));
/**
 * Covers "tsx" as well.
 */
const TYPESCRIPT = language("TypeScript", () => import("highlight.js/lib/languages/typescript"));
const YAML = language("YAML", () => import("highlight.js/lib/languages/yaml"));

/** By the words that people write behind the fence of a code block. */
const LANGUAGES = new Map<string, Language>(
  Object.entries({
    ...{ bash: BASH, sh: BASH, shell: BASH, zsh: BASH, console: BASH },
    ...{ c: C, h: C, cpp: CPP, "c++": CPP, hpp: CPP, cs: CSHARP, csharp: CSHARP, "c#": CSHARP },
    css: language("CSS", () => import("highlight.js/lib/languages/css")),
    dart: language("Dart", () => import("highlight.js/lib/languages/dart")),
    diff: language("Diff", () => import("highlight.js/lib/languages/diff")),
    ...{ docker: DOCKERFILE, dockerfile: DOCKERFILE, elixir: ELIXIR, ex: ELIXIR, go: GO, golang: GO },
    graphql: language("GraphQL", () => import("highlight.js/lib/languages/graphql")),
    ...{ haskell: HASKELL, hs: HASKELL, html: MARKUP, toml: INI, ini: { ...INI, name: "INI" } },
    java: language("Java", () => import("highlight.js/lib/languages/java")),
    ...{ javascript: JAVASCRIPT, js: JAVASCRIPT, jsx: JAVASCRIPT, mjs: JAVASCRIPT },
    json: language("JSON", () => import("highlight.js/lib/languages/json")),
    ...{ kotlin: KOTLIN, kt: KOTLIN, latex: LATEX, tex: LATEX },
    lua: language("Lua", () => import("highlight.js/lib/languages/lua")),
    ...{ make: MAKEFILE, makefile: MAKEFILE, markdown: MARKDOWN, md: MARKDOWN },
    nginx: language("nginx", () => import("highlight.js/lib/languages/nginx")),
    ...{ objc: OBJECTIVE_C, objectivec: OBJECTIVE_C, "objective-c": OBJECTIVE_C },
    perl: language("Perl", () => import("highlight.js/lib/languages/perl")),
    php: language("PHP", () => import("highlight.js/lib/languages/php")),
    ...{ powershell: POWERSHELL, ps1: POWERSHELL, python: PYTHON, py: PYTHON, python3: PYTHON },
    r: language("R", () => import("highlight.js/lib/languages/r")),
    ...{ ruby: RUBY, rb: RUBY, rust: RUST, rs: RUST },
    scala: language("Scala", () => import("highlight.js/lib/languages/scala")),
    scss: language("SCSS", () => import("highlight.js/lib/languages/scss")),
    sql: language("SQL", () => import("highlight.js/lib/languages/sql")),
    svg: { ...MARKUP, name: "SVG" },
    swift: language("Swift", () => import("highlight.js/lib/languages/swift")),
    ...{ typescript: TYPESCRIPT, ts: TYPESCRIPT, tsx: TYPESCRIPT },
    ...{ vue: { ...MARKUP, name: "Vue" }, xml: { ...MARKUP, name: "XML" }, yaml: YAML, yml: YAML },
  }),
);

/**
 * The whole text must be one of the words, in upper or lower case: "TSX" finds TypeScript, but "ts
 * {1,3}" finds nothing, so callers have to cut off the rest first. A map, unlike a plain object,
 * has no inherited keys that a word such as "constructor" could hit.
 */
export const findLanguage = (info: string): Language | undefined => LANGUAGES.get(info.toLowerCase());
