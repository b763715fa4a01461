/** A small page in the look of all our questions; its content is one `main`, already escaped. */
export function questionPage(title: string, main: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
${main}
</html>`;
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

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
input {
  box-sizing: border-box; width: 100%; margin-top: 14px; padding: 8px 10px; border-radius: 7px; font: inherit;
  color: inherit; background: light-dark(#ffffff, #1d1f23); border: 1px solid light-dark(#cfd3da, #4a4e57);
}
button:focus-visible, input:focus-visible { outline: 2px solid light-dark(#2563eb, #9dbdff); outline-offset: 2px; }
`;
