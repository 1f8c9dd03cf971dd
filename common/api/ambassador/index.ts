/** A user who promotes the product. */
export interface AmbassadorRecord {
  level: string;
  /** `active` while the ambassador may promote. */
  status: string;
  /** Posters by what they promote: `general`, `team`, `serviceProvider`, `agentInvite`, … */
  promotionAssets?: Record<string, { posterUrl?: string }>;
  generalPosterUrl?: string;
  canInviteCustomers: boolean;
  canInviteAgents: boolean;
}
