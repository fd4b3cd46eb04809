type Tags = HTMLElementTagNameMap;

/** Creates an element with these properties and children. */
export function element<Tag extends keyof Tags>(
  tag: Tag,
  properties: Partial<Omit<Tags[Tag], "style" | "dataset">> = {},
  ...children: (Node | string)[]
): Tags[Tag] {
  const created = document.createElement(tag);
  Object.assign(created, properties);
  created.append(...children);
  return created;
}

export interface Entry<Item> {
  readonly element: HTMLElement;
  update(item: Item): void;
}

/**
 * Keeps one element per item, with later items on top. Uses z-index rather than reordering the DOM, because
 * moving an element would cancel a drag in progress and drop its focus.
 */
export function createList<Item extends { readonly id: number }, Kind extends Entry<Item>>(
  parent: HTMLElement,
  create: (item: Item) => Kind,
): { update(items: readonly Item[]): void; get(id: number): Kind | undefined } {
  const entries = new Map<number, Kind>();
  return {
    get: (id) => entries.get(id),
    update(items) {
      const present = new Set(items.map((item) => item.id));
      for (const [id, entry] of entries) {
        if (present.has(id)) continue;
        entry.element.remove();
        entries.delete(id);
      }
      for (const [position, item] of items.entries()) {
        let entry = entries.get(item.id);
        if (!entry) {
          entry = create(item);
          entries.set(item.id, entry);
          parent.append(entry.element);
        }
        entry.element.style.zIndex = String(position + 1);
        entry.update(item);
      }
    },
  };
}

export function place(
  target: HTMLElement,
  area: { x: number; y: number; width: number; height: number },
): void {
  const { style } = target;
  style.left = `${area.x}px`;
  style.top = `${area.y}px`;
  style.width = `${area.width}px`;
  style.height = `${area.height}px`;
}
