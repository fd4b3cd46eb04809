/*
 * Lets the user reorder the sidebar's servers by dragging or with Alt and an arrow key. A drag
 * keeps the moved id and the proposed order in both a ref and state: the handlers read the ref,
 * rendering reads the state. The store stays untouched until the drop, which dispatches the whole
 * list of ids. The keyboard path dispatches at once and leaves its move for the layout effect,
 * which restores focus once the list has been rendered in the new order.
 */
import { type DragEvent, type KeyboardEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { SIDE_BAR_SERVERS_SORTED } from "../../../store/actions.shared.ts";
import { dispatch, getState } from "../../../store/store.shared.ts";
import { returnFocusToPage } from "../tabCommands.ts";

const DRAG_TYPE = "application/x-zorbel-workspace";
const KEY_STEPS: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 };

interface Move {
  readonly id: string;
  readonly order: readonly string[];
}

const readOrder = () => getState().servers.map(getServerId);

const isCurrentOrder = (order: readonly string[]) => readOrder().every((id, index) => id === order[index]);

/**
 * The id is taken out first, so the index counts places in the list without it. Moving A to 2 in
 * [A, B, C] gives [B, C] and then [B, C, A].
 */
function moveTo(order: readonly string[], id: string, index: number): Move {
  return { id, order: order.filter((other) => other !== id).toSpliced(index, 0, id) };
}

function findItem(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest("[data-server-id]") : null;
}

function sortByOrder<Item extends Server>(servers: readonly Item[], order: readonly string[]): Item[] {
  // Servers missing from the order, such as one added during a drag, share the last place, and the
  // stable sort keeps them in their given sequence.
  const place = (server: Server) => {
    const index = order.indexOf(getServerId(server));
    return index === -1 ? order.length : index;
  };
  return servers.toSorted((left, right) => place(left) - place(right));
}

/** Reorders workspaces by drag or Alt+Arrow. The handlers go on the rail, and find the item by the event. */
export function useServerReordering<Item extends Server>(servers: readonly Item[]) {
  const [preview, setPreview] = useState<Move>();
  // Kept outside the state too, because a drop can arrive before the last preview has rendered.
  const drag = useRef<Move>(undefined);
  const pendingFocus = useRef<Move>(undefined);

  // Moving an element in the DOM takes its focus away.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each change of the list
  useLayoutEffect(() => {
    const move = pendingFocus.current;
    // Until the store holds the wanted order, the move stays pending for a later change of the
    // list.
    if (!move || !isCurrentOrder(move.order)) return;
    pendingFocus.current = undefined;
    const button = document.querySelector<HTMLElement>(`[data-server-id="${CSS.escape(move.id)}"] button`);
    // Focus is restored only if it was lost to the body, so a control the user has since moved to
    // keeps it.
    if (!document.activeElement || document.activeElement === document.body) button?.focus();
    button?.scrollIntoView({ block: "nearest" });
  }, [servers]);

  // The empty dependency list is sound because the handlers read the ref and the store at the time
  // of the event, not values from a render.
  const handlers = useMemo(() => {
    const setDrag = (move: Move | undefined) => {
      drag.current = move;
      setPreview(move);
    };
    return {
      onDragStart({ target, dataTransfer }: DragEvent) {
        const id = findItem(target)?.dataset.serverId;
        if (!id) return;
        dataTransfer.effectAllowed = "move";
        dataTransfer.setData(DRAG_TYPE, id);
        setDrag({ id, order: readOrder() });
      },
      onDragEnter(event: DragEvent) {
        if (!drag.current) return;
        event.preventDefault();
        const item = findItem(event.target);
        const { id, order } = drag.current;
        const index = order.indexOf(item?.dataset.serverId ?? "");
        // The event also fires between children of one item, and comparing with the item just left
        // filters those out.
        if (index !== -1 && item !== findItem(event.relatedTarget)) setDrag(moveTo(order, id, index));
      },
      onDragOver(event: DragEvent) {
        if (!drag.current) return;
        // Without this the browser would refuse the drop here.
        event.preventDefault();
        event.dataTransfer.dropEffect = "move";
      },
      onDrop(event: DragEvent) {
        if (!drag.current) return;
        event.preventDefault();
        const { order } = drag.current;
        if (!isCurrentOrder(order)) dispatch({ type: SIDE_BAR_SERVERS_SORTED, payload: order });
        setDrag(undefined);
      },
      onDragEnd() {
        setDrag(undefined);
        returnFocusToPage();
      },
      onKeyDown(event: KeyboardEvent) {
        const id = findItem(event.target)?.dataset.serverId;
        const step = KEY_STEPS[event.key];
        if (!id || !step || !event.altKey) return;
        event.preventDefault();
        const order = readOrder();
        const index = order.indexOf(id) + step;
        // At either end the step leads to -1 or to the length, and the key does nothing instead of
        // wrapping round.
        if (index < 0 || index >= order.length) return;
        pendingFocus.current = moveTo(order, id, index);
        dispatch({ type: SIDE_BAR_SERVERS_SORTED, payload: pendingFocus.current.order });
      },
    };
  }, []);

  return {
    sortedServers: preview ? sortByOrder(servers, preview.order) : servers,
    draggedServerId: preview?.id,
    handlers,
  };
}
