/** False if a key or assistive technology pressed the button: `detail` is the click count, which is 0 then. */
export const isMouseClick = ({ detail }: { readonly detail: number }) => detail > 0;
