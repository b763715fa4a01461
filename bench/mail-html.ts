// Newsletters of 60 KB, turned into markdown one after the other, and the mere reading of their HTML.
import { fromHtml } from "hast-util-from-html";
import { preset } from "../src/main/features/import-v2/plugins/mail/email-parser/presets.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

/**
 * The number of mails comes from the first command line argument, with 300 as the default.
 */
const MAILS = Number(process.argv[2] ?? 300);
const WARM_UP_MAILS = 30;
const STORIES_PER_MAIL = 60;
const MAX_RATIO = 3;

const words = new ZipfText(seededRandom(1));
const parser = preset("mbox-archive");
let parserMs = 0;
let bareMs = 0;
let bytes = 0;

// Indices from -30 to -1 run both parsers without being counted, so the engine has compiled the
// hot code before index 0. With the default, 300 measured mails follow the 30 uncounted ones.
for (let index = -WARM_UP_MAILS; index < MAILS; index += 1) {
  const html = writeNewsletter();
  const startedAt = performance.now();
  const { data } = parser.processSync(html);
  const parsedAt = performance.now();
  fromHtml(html);
  // Without this check, a parser that returned nothing would look fast and pass the ratio.
  if (!data?.metadata.contentVersions?.markdown) throw new Error("The mail came out empty");
  if (index < 0) continue;
  parserMs += parsedAt - startedAt;
  bareMs += performance.now() - parsedAt;
  // This counts UTF-16 units, which equal bytes only as long as the text is ASCII.
  bytes += html.length;
}

/**
 * Dividing the totals lets a slow mail weigh more than a quick one, unlike a mean of ratios per
 * mail.
 */
const ratio = parserMs / bareMs;
console.log(
  `${MAILS} mails of ${Math.round(bytes / MAILS / 1000)} KB: ${(parserMs / MAILS).toFixed(1)} ms each, bare ${(bareMs / MAILS).toFixed(1)} ms`,
);
console.log(`Ratio ${ratio.toFixed(2)} (at most ${MAX_RATIO})`);
// Setting the exit code instead of calling exit lets pending output finish, while a calling script
// still sees the failure.
if (ratio > MAX_RATIO) process.exitCode = 1;

function writeNewsletter(): string {
  const stories = Array.from({ length: STORIES_PER_MAIL }, writeStory).join("\n");
  return `<html><head><title>News</title></head><body><div style="display:none">${words.words(8)}</div>
<table width="100%" border="0" cellpadding="0" cellspacing="0">${stories}</table>
<img src="https://example.com/open" width="1" height="1"></body></html>`;
}

/**
 * Tables sit inside table cells and styles stand inline, so each story adds nested elements and
 * attributes as well as text.
 */
function writeStory(): string {
  return `<tr><td style="direction:ltr;font-size:0px;padding:20px 0;text-align:center;"><table border="0" width="100%">
<tr><td style="width:150px"><a href="https://example.com/${words.words(1)}"><img src="https://example.com/a.png" alt="" width="150"></a></td></tr>
<tr><td style="font-size:0px;padding:10px 25px;"><div style="font-family:Arial;font-size:13px;line-height:1.4;color:#000000;">
<h2>${words.words(5)}</h2><p>${words.words(20)} <b>${words.words(2)}</b> ${words.words(20)}<br>${words.words(10)}</p>
<a href="https://example.com/${words.words(1)}" style="color:#414141">${words.words(2)}</a></div></td></tr></table></td></tr>`;
}
