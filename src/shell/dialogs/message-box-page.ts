/*
 * Builds a message box's page and holds the script that answers for it. Buttons are known by
 * position alone: the page writes them in the order of `buttonsOf`, and the script answers with a
 * button's place in the document. Escape answers without a value, for which `dismissalOf` has the
 * number.
 */
import type { MessageBoxOptions } from "../api/dialogs.ts";
import { escapeHtml, questionPage } from "./question-page.ts";

/** The label of each button; a box without any has "OK". */
export function buttonsOf(options: MessageBoxOptions): readonly string[] {
  // An empty list counts like a missing one, so there is a button to focus in each box.
  return options.buttons?.length ? options.buttons : ["OK"];
}

/** What closing the box or pressing Escape answers. */
export function dismissalOf(options: MessageBoxOptions): number {
  // A given `cancelId` wins, even 0. Otherwise the first button that reads "cancel" in any case
  // counts: "Delete", "Keep", "Cancel" gives 2, and without such a label the result is -1.
  return options.cancelId ?? buttonsOf(options).findIndex((label) => label.toLowerCase() === "cancel");
}

export function messageBoxPage(options: MessageBoxOptions): string {
  const { type = "none", title = "Kestrune", message, detail } = options;
  const buttons = buttonsOf(options);
  // An index without a button falls back to the first: 5 with two buttons gives 0. The script
  // focuses the button marked with `autofocus` and would fail if none were.
  const defaultId = buttons[options.defaultId ?? 0] === undefined ? 0 : (options.defaultId ?? 0);
  return questionPage(
    title,
    `<main role="alertdialog" aria-labelledby="message"${detail ? ' aria-describedby="detail"' : ""}>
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
</main>`,
  );
}

/** Runs in the page, where `answer` ends the question. */
export const MESSAGE_BOX_SCRIPT = `
addEventListener("DOMContentLoaded", () => {
  const buttons = [...document.querySelectorAll("button")];
  const preferred = document.querySelector("button[autofocus]");
  const focusBeside = (step) => {
    const index = buttons.indexOf(document.activeElement);
    buttons[(index + step + buttons.length) % buttons.length].focus();
  };
  buttons.forEach((button, index) => button.addEventListener("click", () => answer(index)));
  addEventListener("keydown", (event) => {
    if (event.isComposing || event.repeat) return;
    if (event.key === "Escape") answer();
    else if (event.key === "ArrowRight") focusBeside(1);
    else if (event.key === "ArrowLeft") focusBeside(-1);
    else if (event.key === "Enter" && !buttons.includes(document.activeElement)) preferred.click();
  });
  preferred.focus();
});
`;

/**
 * The colour is set once on the picture, and circle and lines take it through `currentColor`. The
 * drawing goes in unescaped, so it has to be markup from this module.
 */
const icon = (colour: string, drawing: string) =>
  `<svg viewBox="0 0 40 40" width="40" height="40" aria-hidden="true" style="color: ${colour}">
<circle cx="20" cy="20" r="20" fill="currentColor" opacity="0.14"/>
<g fill="none" stroke="currentColor" stroke-width="2.6" stroke-linecap="round" stroke-linejoin="round">${drawing}</g>
</svg>`;

/**
 * The type of the record demands an entry for each kind of box, so a new kind can't go without
 * one.
 */
const ICONS: Record<NonNullable<MessageBoxOptions["type"]>, string> = {
  none: "",
  info: icon("var(--info)", '<path d="M20 18.5v9M20 12.6v.1"/>'),
  question: icon("var(--info)", '<path d="M15.6 16a4.5 4.5 0 1 1 6.6 4c-1.5.8-2.2 1.6-2.2 3.2M20 28.3v.1"/>'),
  warning: icon("var(--warning)", '<path d="M20 12v9.5M20 27.4v.1"/>'),
  error: icon("var(--error)", '<path d="m14.5 14.5 11 11m0-11-11 11"/>'),
};
