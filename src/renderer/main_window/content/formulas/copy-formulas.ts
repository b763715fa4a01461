/** A selection is copied with the sources of its formulas, not with the pieces that they are drawn from. */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection?.rangeCount || !event.clipboardData) return;
  const copy = document.createElement("div");
  copy.append(selection.getRangeAt(0).cloneContents());
  const formulas = copy.querySelectorAll(".content-formula");
  if (formulas.length === 0) return;
  for (const formula of formulas) {
    const source = formula.querySelector(".content-formula-source");
    if (source) formula.replaceWith(source.textContent);
  }
  event.clipboardData.setData("text/html", copy.innerHTML);
  event.clipboardData.setData("text/plain", readWithSources(selection));
  event.preventDefault();
}

/** Only the browser knows where a selection has its line breaks, and it goes by what is shown. */
function readWithSources(selection: Selection): string {
  const { classList } = document.documentElement;
  classList.add("copies-formulas");
  try {
    return selection.toString();
  } finally {
    classList.remove("copies-formulas");
  }
}
