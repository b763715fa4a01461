import type { MouseEvent } from "react";

/**
 * What a click is meant for: the link itself or something in it, such as the button that shows a picture. Clicks in what
 * that has opened arrive here, too, wherever it lies on the page.
 */
export const findClicked = ({ target }: MouseEvent): Element | null =>
  (target as Element).closest("a, button, audio, video");

/** Browsers follow a link also when a button in it is clicked. */
export function keepFromButtons(event: MouseEvent<HTMLAnchorElement>): void {
  const clicked = findClicked(event);
  if (clicked instanceof HTMLButtonElement && event.currentTarget.contains(clicked)) event.preventDefault();
}
