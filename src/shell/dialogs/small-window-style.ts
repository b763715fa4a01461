/** What small windows have in common with the application's own: its colours, for light and dark. */
export const SMALL_WINDOW_STYLE = `
:root {
  color-scheme: light dark;
  --quiet: light-dark(#4a5955, #aebab6);
  --surface: light-dark(#fdfefd, #202b29);
  --hover: light-dark(#edf1ef, #2b3835);
  --footer: light-dark(#f6f8f7, #121918);
  --border: light-dark(#cfd8d4, #3a4946);
  --accent: light-dark(#155e58, #5dbbb0);
  --on-accent: light-dark(#fbfdfc, #0e1716);
  --info: light-dark(#2b6595, #78b0dd);
  --warning: light-dark(#9a5a0c, #e3a650);
  --error: light-dark(#b3352d, #ea7d73);
  color: light-dark(#17211f, #e8edeb);
  background: light-dark(#fdfefd, #18211f);
}
body { margin: 0; }
:focus-visible { outline: 2px solid light-dark(#23867d, #5dbbb0); outline-offset: 2px; }
`;
