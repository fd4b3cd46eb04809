import { type ComponentProps, type CSSProperties, type ReactNode, use, useId } from "react";
import { Dialog, Heading, Modal, ModalOverlay, OverlayTriggerStateContext } from "react-aria-components";
import { t } from "../../i18n/translate.shared.ts";
import { DIALOG_DISMISSALS, type OpenDialogKey } from "../../rootWindow/overlay/openDialog.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { Button } from "../kit/Button.tsx";
import { joinClassNames } from "../kit/classNames.ts";
import { CloseIcon } from "../kit/icons.tsx";

interface OverlayDialogProps {
  readonly dialog: OpenDialogKey;
  readonly title: string;
  /** Leaves the title to assistive technology. */
  readonly isTitleHidden?: boolean;
  readonly description?: string;
  readonly style?: CSSProperties;
  readonly children: ReactNode;
}

/**
 * The frame of every dialog. Escape, a backdrop click and a `DialogClose` only dispatch the dismiss action;
 * the main process then closes the dialog. The popup takes the focus unless a child has `autoFocus`.
 */
export function OverlayDialog({
  dialog,
  title,
  isTitleHidden,
  description,
  style,
  children,
}: OverlayDialogProps) {
  const descriptionId = useId();
  return (
    <ModalOverlay
      className="backdrop"
      isOpen
      isDismissable
      onOpenChange={() => dispatch({ type: DIALOG_DISMISSALS[dialog] })}
    >
      <Modal className={joinClassNames("popup", dialog)} style={style}>
        <Dialog className="dialog" aria-describedby={description ? descriptionId : undefined}>
          <div className={isTitleHidden ? "visually-hidden" : "dialog-header"}>
            <Heading slot="title">{title}</Heading>
            {description && (
              <p id={descriptionId} className="quiet">
                {description}
              </p>
            )}
          </div>
          {children}
          <DialogClose variant="ghost" size="icon" className="close-button" aria-label={t("common.close")}>
            <CloseIcon />
          </DialogClose>
        </Dialog>
      </Modal>
    </ModalOverlay>
  );
}

/** A button that dismisses the enclosing dialog. */
export function DialogClose(props: Omit<ComponentProps<typeof Button>, "onClick">) {
  const dialog = use(OverlayTriggerStateContext);
  return <Button {...props} onClick={() => dialog?.close()} />;
}

export function DialogFooter({ children }: { readonly children: ReactNode }) {
  return <div className="dialog-footer">{children}</div>;
}
