/*
 * Runs the plugins that remove elements, attributes and addresses over small mails, one plugin at
 * a time, and compares the HTML that is left. transformHtml parses the mail and writes the body
 * out again with an end tag for every element, which is why images and line breaks have one in the
 * expected text.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { removeNonContentElements } from "./remove-non-content-elements.ts";
import { sanitizeOutput } from "./sanitize-output.ts";
import { securityHardening } from "./security-hardening.ts";

// The three elements are the meta, the form and the object. The iframe goes with its form and
// isn't counted on its own.
it("takes out whatever could act", () => {
  const { html, metadata } = transformHtml(
    "<meta http-equiv=Refresh content='0;url=x'><form><iframe></iframe></form><p><object></object></p>" +
      "<p onclick=a() onPointerDown=b()>x</p>",
    securityHardening(),
  );
  expect(html).toBe("<p>x</p>");
  expect(metadata.securityHardening).toEqual({
    dangerousElementsRemoved: 3,
    eventHandlersStripped: 2,
    urlsCleaned: 0,
  });
});

it.each([
  [" JavaScript:alert(1)", "#"],
  ["java\tscript:alert(1)", "#"],
  ["data:image/PNG;base64,AA", "data:image/PNG;base64,AA"],
  ["data:text/html,<b>", undefined],
  ["data:,x", undefined],
  ["https://example.com/?to=javascript:x", "https://example.com/?to=javascript:x"],
])("makes of the address %j: %j", (address, cleaned) => {
  const { html } = transformHtml(`<a href="${address}"></a>`, securityHardening());
  expect(html).toBe(cleaned === undefined ? "<a></a>" : `<a href="${cleaned}"></a>`);
});

// PNG is on the default list, so this address would stay without the option.
it("removes data addresses of every type when asked to", () => {
  const plugin = securityHardening({ removeBase64DataUris: true });
  expect(transformHtml("<img src='data:image/png;base64,AA'>", plugin).html).toBe("<img></img>");
});

// Only one of the two paragraphs may be left: the one that held nothing but the script goes with
// it.
it("removes elements without content, and what they leave empty", () => {
  const mail = "<head><title>t</title></head><p><script>1</script></p><p></p><x-a>a</x-a>b";
  const plugin = removeNonContentElements({ customSelectors: ["x-a"] });
  expect(transformHtml(mail, plugin).html).toBe("<p></p>b");
});

// The center element and the style go in every mode, but the text inside stays. Strict unwraps
// both links, and moderate takes just the tel address. The sanitizer puts its own prefix before
// the id.
it.each([
  ["strict", '<p id="user-content-i">ab</p>'],
  ["moderate", '<p id="user-content-i"><a href="mailto:a@b.c">a</a><a>b</a></p>'],
  ["permissive", '<p id="user-content-i"><a href="mailto:a@b.c">a</a><a href="tel:1">b</a></p>'],
] as const)("leaves what the mode %s allows", (mode, expected) => {
  const mail =
    "<center><p id=i style='x'><a href=mailto:a@b.c>a</a><a href=tel:1>b</a></p></center><script>1</script>";
  const { html, metadata } = transformHtml(mail, sanitizeOutput({ mode }));
  expect(html).toBe(expected);
  expect(metadata.sanitization?.mode).toBe(mode);
});

// The body isn't an allowed tag, so its more than 130,000 children have to move up to its parent
// at once.
it("sanitizes mails with very many elements side by side", () => {
  const { html } = transformHtml(
    `<script>1</script>${"<br>".repeat(130_000)}<font>end</font>`,
    sanitizeOutput(),
  );
  expect(html).toMatch(/^<br><\/br>.*<\/br>end$/);
});
