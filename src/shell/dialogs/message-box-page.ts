import type { MessageBoxOptions } from "../api/dialogs.ts";

export const ANSWER_CHANNEL = "message-box:answer";

/** The label of each button; a box without any has "OK". */
export function buttonsOf(options: MessageBoxOptions): readonly string[] {
  return options.buttons?.length ? options.buttons : ["OK"];
}

/** What closing the box or pressing Escape answers. */
export function dismissalOf(options: MessageBoxOptions): number {
  return options.cancelId ?? buttonsOf(options).findIndex((label) => label.toLowerCase() === "cancel");
}

export function messageBoxPage(options: MessageBoxOptions): string {
  const { type = "none", title = "Kestrune", message, detail } = options;
  const buttons = buttonsOf(options);
  const defaultId = buttons[options.defaultId ?? 0] === undefined ? 0 : (options.defaultId ?? 0);
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
<main role="alertdialog" aria-labelledby="message"${detail ? ' aria-describedby="detail"' : ""}>
<div class="text">
${ICONS[type]}
<div>
<h1 id="message">${escapeHtml(message)}</h1>
${detail ? `<p id="detail">${escapeHtml(detail)}</p>` : ""}
</div>
</div>
<footer>
${buttons.map((label, index) => `<button${index === defaultId ? " autofocus" : ""}>${escapeHtml(label)}</button>`).join("\n")}
</footer>
</main>
</html>`;
}

/** Runs in the page before it loads, with the bridge's `request`. */
export const MESSAGE_BOX_SCRIPT = `
addEventListener("DOMContentLoaded", () => {
  const buttons = [...document.querySelectorAll("button")];
  const preferred = document.querySelector("button[autofocus]");
  const focusBeside = (step) => {
    const index = buttons.indexOf(document.activeElement);
    buttons[(index + step + buttons.length) % buttons.length].focus();
  };
  buttons.forEach((button, index) => button.addEventListener("click", () => request(${JSON.stringify(ANSWER_CHANNEL)}, index)));
  addEventListener("keydown", (event) => {
    if (event.isComposing || event.repeat) return;
    if (event.key === "Escape") request(${JSON.stringify(ANSWER_CHANNEL)});
    else if (event.key === "ArrowRight") focusBeside(1);
    else if (event.key === "ArrowLeft") focusBeside(-1);
    else if (event.key === "Enter" && !buttons.includes(document.activeElement)) preferred.click();
  });
  preferred.focus();
});
`;

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

const icon = (colour: string, drawing: string) =>
  `<svg viewBox="0 0 40 40" width="40" height="40" aria-hidden="true" style="color: ${colour}">
<circle cx="20" cy="20" r="20" fill="currentColor" opacity="0.14"/>
<g fill="none" stroke="currentColor" stroke-width="2.6" stroke-linecap="round" stroke-linejoin="round">${drawing}</g>
</svg>`;

const ICONS: Record<NonNullable<MessageBoxOptions["type"]>, string> = {
  none: "",
  info: icon("light-dark(#2563eb, #7aa7ff)", '<path d="M20 18.5v9M20 12.6v.1"/>'),
  question: icon(
    "light-dark(#2563eb, #7aa7ff)",
    '<path d="M15.6 16a4.5 4.5 0 1 1 6.6 4c-1.5.8-2.2 1.6-2.2 3.2M20 28.3v.1"/>',
  ),
  warning: icon("light-dark(#b45309, #f5b352)", '<path d="M20 12v9.5M20 27.4v.1"/>'),
  error: icon("light-dark(#dc2626, #ff8a80)", '<path d="m14.5 14.5 11 11m0-11-11 11"/>'),
};

const STYLE = `
:root {
  color-scheme: light dark;
  font: 14px/1.5 system-ui, sans-serif;
  color: light-dark(#1d1f24, #eceef2);
  background: light-dark(#ffffff, #24262b);
}
body { margin: 0; }
main { user-select: none; }
.text { display: flex; gap: 16px; padding: 24px 24px 20px; }
.text > div { min-width: 0; flex: 1; align-self: center; }
svg { flex: none; }
h1 { margin: 0; font-size: 15px; font-weight: 600; line-height: 1.4; }
p { margin: 6px 0 0; max-height: 320px; overflow-y: auto; color: light-dark(#565b66, #b0b5c0); user-select: text; }
h1, p { white-space: pre-wrap; overflow-wrap: anywhere; }
footer {
  display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding: 14px 24px;
  background: light-dark(#f5f6f8, #1d1f23); border-top: 1px solid light-dark(#e4e6ea, #34373e);
}
button {
  min-width: 84px; max-width: 100%; padding: 7px 16px; border-radius: 7px; font: inherit; font-weight: 500;
  color: inherit; background: light-dark(#ffffff, #34373e); border: 1px solid light-dark(#cfd3da, #4a4e57);
}
button:hover { background: light-dark(#eef0f3, #3e424a); }
button[autofocus] { color: #ffffff; background: #2563eb; border-color: #2563eb; }
button[autofocus]:hover { background: #1d4fc4; }
button:focus-visible { outline: 2px solid light-dark(#2563eb, #9dbdff); outline-offset: 2px; }
`;
