/**
 * Three decorative brand marks drawn as inline SVG on a 20-unit grid and hidden from assistive
 * technology. The first takes the surrounding text colour, while the other two carry fixed
 * colours.
 */
export const AppleMark = () => (
  <svg aria-hidden="true" className="icon" viewBox="0 0 20 20" fill="currentColor">
    <path
      d="M15 10.3c0-2.1 1.7-3.1 1.8-3.2-1-1.4-2.5-1.6-3-1.6-1.3-.1-2.5.8-3.2.8-.7 0-1.7-.8-2.8-.7-1.4 0-2.7.8-3.5 2.1-1.5 2.6-.4 6.4 1.1 8.5.7 1 1.5 2.2 2.6 2.1 1.1 0 1.5-.7 2.8-.7s1.6.7 2.8.7c1.1 0 1.9-1 2.5-2.1.8-1.2 1.1-2.3 1.2-2.4 0 0-2.3-.9-2.3-3.5ZM12.9 4.1c.6-.7 1-1.7.9-2.7-.9 0-1.9.6-2.5 1.3-.5.6-1 1.6-.9 2.6 1 .1 1.9-.5 2.5-1.2Z"
      transform="translate(-.4 -.2)"
    />
  </svg>
);

/**
 * The stroke width is set once on the `svg` and inherited by the arcs. With radius 7.1 around the
 * centre, the outer edge lies at 7.1 + 1.7 = 8.8, inside the 10 units available.
 */
export const GoogleMark = () => (
  <svg aria-hidden="true" className="icon" viewBox="0 0 20 20" fill="none" strokeWidth="3.4">
    <path stroke="#ea4335" d="M15 4.95A7.1 7.1 0 0 0 3.63 6.86" />
    <path stroke="#fbbc05" d="M3.66 6.8a7.1 7.1 0 0 0 0 6.4" />
    <path stroke="#34a853" d="M3.63 13.14A7.1 7.1 0 0 0 14.6 15.41" />
    <path stroke="#4285f4" d="M14.56 15.44A7.1 7.1 0 0 0 17.1 10H10" />
  </svg>
);

export const MicrosoftMark = () => (
  <svg aria-hidden="true" className="icon" viewBox="0 0 20 20">
    <path fill="#f25022" d="M2 2h7.6v7.6H2Z" />
    <path fill="#7fba00" d="M10.4 2H18v7.6h-7.6Z" />
    <path fill="#00a4ef" d="M2 10.4h7.6V18H2Z" />
    <path fill="#ffb900" d="M10.4 10.4H18V18h-7.6Z" />
  </svg>
);
