export interface EnmlValidationIssue {
  readonly severity: "error" | "warning";
  readonly message: string;
  readonly element: string;
  /** Only when the element itself is allowed to stand there. */
  readonly attribute?: string;
}

export interface EnmlValidationResult {
  readonly valid: boolean;
  readonly issues: readonly EnmlValidationIssue[];
  readonly errorCount: number;
  readonly warningCount: number;
}

const names = (...lists: readonly string[]): ReadonlySet<string> => new Set(lists.join(" ").split(" "));

export const ENML_ALLOWED_ELEMENTS = names(
  "en-note en-media en-todo en-crypt",
  "div p h1 h2 h3 h4 h5 h6 blockquote pre hr address center",
  "ul ol li dl dt dd menu dir",
  "table caption colgroup col thead tbody tfoot tr td th",
  "a abbr acronym b big br cite code dfn em font i img kbd map area q s samp small span strike strong sub sup tt u var",
);

export const ENML_EVENT_HANDLERS = names(
  "onclick ondblclick onmousedown onmouseup onmouseover onmousemove onmouseout onkeypress onkeydown onkeyup",
  "onfocus onblur onload onunload onsubmit onreset onselect onchange onerror onabort",
);
const PROHIBITED_ATTRIBUTES = new Set([..."id class accesskey tabindex".split(" "), ...ENML_EVENT_HANDLERS]);

const OPENING_TAG = /<([a-z][a-z\d-]*)([^>]*)>/gi;
const CLOSING_TAG = /<\/([a-z][a-z\d-]*)\s*>/gi;
const ATTRIBUTE = /([a-z][\w:-]*)(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+))?/gi;

/** Finds what notes in ENML must not hold. It only looks at the tags, so the text needn't be well-formed. */
export function validateEnml(text: string): EnmlValidationResult {
  const issues: EnmlValidationIssue[] = [];
  const opened = new Set<string>();
  for (const [, name = "", attributes = ""] of text.matchAll(OPENING_TAG)) {
    // A name ends with a blank, a slash or the tag itself.
    if (attributes !== "" && !/^[\s/]/.test(attributes)) continue;
    const element = name.toLowerCase();
    opened.add(element);
    if (!ENML_ALLOWED_ELEMENTS.has(element)) issues.push(disallow(element, `<${element}>`));
    for (const [, attributeName = ""] of attributes.matchAll(ATTRIBUTE)) {
      const attribute = attributeName.toLowerCase();
      if (!PROHIBITED_ATTRIBUTES.has(attribute)) continue;
      const message = `Prohibited ENML attribute: ${attribute} on <${element}>`;
      issues.push({ severity: "error", message, element, attribute });
    }
  }
  for (const [, name = ""] of text.matchAll(CLOSING_TAG)) {
    const element = name.toLowerCase();
    if (ENML_ALLOWED_ELEMENTS.has(element) || opened.has(element)) continue;
    issues.push(disallow(element, `</${element}>`));
  }
  return { valid: issues.length === 0, issues, errorCount: issues.length, warningCount: 0 };
}

function disallow(element: string, tag: string): EnmlValidationIssue {
  return { severity: "error", message: `Disallowed ENML element: ${tag}`, element };
}
