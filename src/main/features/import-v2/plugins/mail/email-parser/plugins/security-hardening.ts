/*
 * Builds a plugin that removes active elements from a copy of the mail's tree, then goes over the
 * elements that are left to strip event handlers and clean addresses. The settings and the set of
 * tags to remove are fixed when the plugin is created, and the helpers inside it read them from
 * there. Each step returns how much it changed, and the sums end up in the metadata and in one
 * warning.
 */
import type { Element, Properties } from "hast";
import { addWarning, type EmailPluginContext, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { removeElements, removeTags } from "../tree/remove-elements.ts";
import { visitElements } from "../tree/visit-elements.ts";

export interface SecurityHardeningOptions {
  readonly removeIframes?: boolean;
  readonly removeForms?: boolean;
  readonly removeObjects?: boolean;
  readonly stripEventHandlers?: boolean;
  readonly cleanJavaScriptUrls?: boolean;
  /** Of every type. */
  readonly removeBase64DataUris?: boolean;
  /** Only those of types that are not allowed. */
  readonly validateBase64DataUris?: boolean;
  readonly removeMetaRefresh?: boolean;
  /**
   * Takes the place of the default list instead of adding to it. Entries must be in lower case, as
   * the type of an address is lowered before it is looked up.
   */
  readonly allowedDataUriMimeTypes?: readonly string[];
}

export const DEFAULT_ALLOWED_DATA_URI_MIME_TYPES: readonly string[] = [
  "image/png",
  "image/jpeg",
  "image/jpg",
  "image/gif",
  "image/webp",
  "image/avif",
  "image/bmp",
  "image/x-icon",
];

/**
 * Entries must be in lower case, because property names are lowered before they are compared. An
 * attribute counts as a handler if its whole name is listed here, not because it begins with "on".
 */
export const EVENT_HANDLER_ATTRIBUTES: readonly string[] = (
  "onabort onafterprint onanimationcancel onanimationend onanimationiteration onanimationstart onauxclick " +
  "onbeforecopy onbeforecut onbeforeinput onbeforematch onbeforepaste onbeforeprint onbeforetoggle onbeforeunload " +
  "onbegin onblur oncancel oncanplay oncanplaythrough onchange onclick onclose oncontextlost oncontextmenu " +
  "oncontextrestored oncopy oncuechange oncut ondblclick ondrag ondragend ondragenter ondragexit ondragleave " +
  "ondragover ondragstart ondrop ondurationchange onemptied onend onended onerror onfocus onfocusin onfocusout " +
  "onformdata onfullscreenchange onfullscreenerror ongotpointercapture onhashchange oninput oninvalid onkeydown " +
  "onkeypress onkeyup onlanguagechange onload onloadeddata onloadedmetadata onloadstart onlostpointercapture " +
  "onmessage onmessageerror onmousedown onmouseenter onmouseleave onmousemove onmouseout onmouseover onmouseup " +
  "onmousewheel onoffline ononline onpagehide onpagereveal onpageshow onpageswap onpaste onpause onplay onplaying " +
  "onpointercancel onpointerdown onpointerenter onpointerleave onpointermove onpointerout onpointerover " +
  "onpointerrawupdate onpointerup onpopstate onprogress onratechange onrejectionhandled onrepeat onreset onresize " +
  "onscroll onscrollend onsearch onsecuritypolicyviolation onseeked onseeking onselect onselectionchange " +
  "onselectstart onshow onslotchange onstalled onstorage onsubmit onsuspend ontimeupdate ontoggle ontouchcancel " +
  "ontouchend ontouchmove ontouchstart ontransitioncancel ontransitionend ontransitionrun ontransitionstart " +
  "onunhandledrejection onunload onvolumechange onwaiting onwebkitanimationend onwebkitanimationiteration " +
  "onwebkitanimationstart onwebkittransitionend onwheel"
).split(" ");

const EVENT_HANDLERS = new Set(EVENT_HANDLER_ATTRIBUTES);
const SCRIPTABLE_PROPERTIES = ["href", "src", "action", "formAction", "data", "xLinkHref"];
const DATA_URI_PROPERTIES = ["src", "href"];

/**
 * The type ends at a semicolon or a comma, so addresses that aren't base64 are read too.
 * "data:image/PNG;base64,AA" gives "image/PNG", while "data:,x" names no type and doesn't match.
 */
const DATA_URI_TYPE = /^\s*data:([^;,]+)[;,]/i;

/** Takes out whatever could act when the mail is shown. */
export function securityHardening(options: SecurityHardeningOptions = {}): SyncEmailParserPlugin {
  // The options come last, so a key that is passed as undefined still replaces its default.
  const settings = {
    removeIframes: true,
    removeForms: true,
    removeObjects: true,
    stripEventHandlers: true,
    cleanJavaScriptUrls: true,
    removeBase64DataUris: false,
    validateBase64DataUris: true,
    removeMetaRefresh: true,
    allowedDataUriMimeTypes: DEFAULT_ALLOWED_DATA_URI_MIME_TYPES,
    ...options,
  };
  const dangerousTags = new Set([
    ...(settings.removeIframes ? ["iframe"] : []),
    ...(settings.removeForms ? ["form", "input", "button", "textarea", "select"] : []),
    ...(settings.removeObjects ? ["object", "embed", "applet"] : []),
  ]);

  // An address whose type can't be read is refused like one of a type that isn't listed.
  const isDataUriAllowed = (uri: string): boolean => {
    if (settings.removeBase64DataUris) return false;
    const type = DATA_URI_TYPE.exec(uri)?.[1]?.toLowerCase();
    return type !== undefined && settings.allowedDataUriMimeTypes.includes(type);
  };

  // Changes the properties in place and returns how many addresses it touched, which can be
  // several for one element.
  const cleanUrls = (properties: Properties): number => {
    let cleaned = 0;
    if (settings.cleanJavaScriptUrls) {
      for (const name of SCRIPTABLE_PROPERTIES) {
        if (schemeOf(properties[name]) !== "javascript") continue;
        // The attribute stays, so a link is still a link but leads nowhere. A "#" has no scheme,
        // so the check for data addresses below doesn't count it again.
        properties[name] = "#";
        cleaned += 1;
      }
    }
    // Either setting leads here, and isDataUriAllowed tells them apart: removal refuses every
    // type, validation those that aren't listed.
    if (settings.removeBase64DataUris || settings.validateBase64DataUris) {
      for (const name of DATA_URI_PROPERTIES) {
        const value = properties[name];
        // The cast holds because schemeOf finds a scheme in strings only.
        if (schemeOf(value) !== "data" || isDataUriAllowed(value as string)) continue;
        delete properties[name];
        cleaned += 1;
      }
    }
    return cleaned;
  };

  return {
    name: "securityHardening",
    priority: 100,
    transform(tree, context) {
      const copy = copyTree(tree);
      // Elements go before the attributes are visited, so handlers and addresses inside a removed
      // form are not counted as well.
      let elements = settings.removeMetaRefresh ? removeElements(copy, isMetaRefresh) : 0;
      elements += removeTags(copy, dangerousTags);
      let handlers = 0;
      let urls = 0;
      visitElements(copy, ({ properties }) => {
        if (settings.stripEventHandlers) handlers += stripEventHandlers(properties);
        urls += cleanUrls(properties);
      });
      report(context, elements, handlers, urls);
      return copy;
    },
  };
}

/**
 * The value may be a list in hast, and String makes "Refresh" of ["Refresh"]. Without the
 * attribute it becomes "undefined", which doesn't match.
 */
function isMetaRefresh({ tagName, properties }: Element): boolean {
  return tagName === "meta" && String(properties.httpEquiv).toLowerCase() === "refresh";
}

function stripEventHandlers(properties: Properties): number {
  let stripped = 0;
  // The keys are listed before the loop starts, so deleting a property doesn't disturb it. Names
  // are compared in lower case because hast writes many of them like onClick.
  for (const name of Object.keys(properties)) {
    if (!EVENT_HANDLERS.has(name.toLowerCase())) continue;
    delete properties[name];
    stripped += 1;
  }
  return stripped;
}

/** As browsers read it, which pass over white space and control characters even within a scheme. */
function schemeOf(url: Properties[string]): string | undefined {
  if (typeof url !== "string") return undefined;
  const colon = url.indexOf(":");
  return colon < 0
    ? undefined
    : url
        .slice(0, colon)
        .replace(/[\p{Cc}\s]/gu, "")
        .toLowerCase();
}

/**
 * The metadata sums up all runs on the context and is written even if nothing was found. The
 * warning tells of this run alone.
 */
function report(context: EmailPluginContext, elements: number, handlers: number, urls: number): void {
  const before = context.metadata.securityHardening;
  context.metadata.securityHardening = {
    dangerousElementsRemoved: (before?.dangerousElementsRemoved ?? 0) + elements,
    eventHandlersStripped: (before?.eventHandlersStripped ?? 0) + handlers,
    urlsCleaned: (before?.urlsCleaned ?? 0) + urls,
  };
  if (elements + handlers + urls > 0) {
    addWarning(
      context,
      `Security hardening removed ${elements} dangerous elements, stripped ${handlers} event handlers, and cleaned ${urls} URLs`,
    );
  }
}
