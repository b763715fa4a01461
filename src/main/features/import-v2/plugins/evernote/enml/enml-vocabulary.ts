import { ENTITIES, XML_ENTITIES } from "sax";
import { ENML_ALLOWED_ELEMENTS, ENML_EVENT_HANDLERS } from "../../../shared/enml/validate-enml.ts";

/** Known elements of notes. */
export const ALLOWED_ELEMENTS = ENML_ALLOWED_ELEMENTS;

/** Pages have them, notes don't: only what stands in them is kept. */
export const PROHIBITED_ELEMENTS: ReadonlySet<string> = new Set(
  [
    "applet base basefont bgsound blink body button embed fieldset form frame frameset head html iframe ilayer input",
    "isindex label layer legend link marquee meta noframes noscript object optgroup option param plaintext script",
    "select style textarea xml",
  ].flatMap((names) => names.split(" ")),
);

/** They hold nothing, though some pages forget to close them. */
export const VOID_ELEMENTS: ReadonlySet<string> = new Set("area br col hr img wbr".split(" "));

export const EVENT_HANDLERS = ENML_EVENT_HANDLERS;

/**
 * Names of characters that HTML knows and XML doesn't, in lower case. Those whose case tells letters apart, as "Auml"
 * and "auml", are left to the parser.
 */
export const NORMALIZED_ENML_HTML_ENTITIES: ReadonlyMap<string, string> = new Map(
  Object.entries(ENTITIES)
    .map(([name, text]) => [name.toLowerCase(), text] as const)
    .filter(
      ([name], _, all) =>
        !Object.hasOwn(XML_ENTITIES, name) && all.filter(([other]) => other === name).length === 1,
    ),
);
