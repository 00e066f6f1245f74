import { openDialog } from '@/platform/dialogs'
import type { MemberCard } from '../member-card'
import MoreCard from './MoreCard.vue'

/** Returns the card that was found. If there are several, the user chooses one. Returns undefined if they close the dialog. */
export async function chooseCard(foundCards: readonly MemberCard[]): Promise<MemberCard | undefined> {
  return foundCards.length > 1 ? openDialog(MoreCard, { vipArray: foundCards }) : foundCards[0]
}
