import { shallowRef } from 'vue';

export interface Question {
  title: string;
  text?: string;
  /** The button that says yes, named after what it does. */
  action: string;
  /** The action can't be undone: its button is red, and Enter alone doesn't press it. */
  danger?: boolean;
}

/** What `UiHost` asks. */
export const question = shallowRef<(Question & { answer: (yes: boolean) => void }) | undefined>();

/** Asks the user; Escape, "取消" and a newer question answer no. */
export function askConfirm(asked: Question): Promise<boolean> {
  question.value?.answer(false);
  return new Promise((resolve) => {
    question.value = { ...asked, answer: resolve };
  });
}
