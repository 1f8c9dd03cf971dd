/*
 * Holds the Material icons that a team can choose for its own menu entries, and offers them in two
 * forms. For the picker, the table becomes an ordered list of groups with pairs of key and
 * component. For drawing, that list is flattened once, when the module loads, into a map that
 * navIconForKey searches. Both forms come from the same table, so an icon added there can be
 * picked and drawn without further changes. Each icon is imported from its own module, not from
 * the library's index. Event and Storage are icons here and hide the browser's globals of those
 * names.
 */
import AccountBalance from '@mui/icons-material/AccountBalance';
import AccountTree from '@mui/icons-material/AccountTree';
import AdsClick from '@mui/icons-material/AdsClick';
import Agriculture from '@mui/icons-material/Agriculture';
import Api from '@mui/icons-material/Api';
import Approval from '@mui/icons-material/Approval';
import Assignment from '@mui/icons-material/Assignment';
import AutoAwesome from '@mui/icons-material/AutoAwesome';
import Badge from '@mui/icons-material/Badge';
import BarChart from '@mui/icons-material/BarChart';
import Bolt from '@mui/icons-material/Bolt';
import Brush from '@mui/icons-material/Brush';
import Build from '@mui/icons-material/Build';
import Business from '@mui/icons-material/Business';
import CalendarMonth from '@mui/icons-material/CalendarMonth';
import Campaign from '@mui/icons-material/Campaign';
import Checklist from '@mui/icons-material/Checklist';
import Cloud from '@mui/icons-material/Cloud';
import Code from '@mui/icons-material/Code';
import Construction from '@mui/icons-material/Construction';
import ContactPhone from '@mui/icons-material/ContactPhone';
import Dashboard from '@mui/icons-material/Dashboard';
import DataObject from '@mui/icons-material/DataObject';
import DesktopWindows from '@mui/icons-material/DesktopWindows';
import DirectionsCar from '@mui/icons-material/DirectionsCar';
import DonutLarge from '@mui/icons-material/DonutLarge';
import EditNote from '@mui/icons-material/EditNote';
import Event from '@mui/icons-material/Event';
import Extension from '@mui/icons-material/Extension';
import FactCheck from '@mui/icons-material/FactCheck';
import Factory from '@mui/icons-material/Factory';
import FitnessCenter from '@mui/icons-material/FitnessCenter';
import Flag from '@mui/icons-material/Flag';
import Flight from '@mui/icons-material/Flight';
import Folder from '@mui/icons-material/Folder';
import FolderShared from '@mui/icons-material/FolderShared';
import Forum from '@mui/icons-material/Forum';
import Gavel from '@mui/icons-material/Gavel';
import Groups from '@mui/icons-material/Groups';
import Handshake from '@mui/icons-material/Handshake';
import HeadsetMic from '@mui/icons-material/HeadsetMic';
import HelpCenter from '@mui/icons-material/HelpCenter';
import Hotel from '@mui/icons-material/Hotel';
import Hub from '@mui/icons-material/Hub';
import Insights from '@mui/icons-material/Insights';
import Inventory from '@mui/icons-material/Inventory';
import Key from '@mui/icons-material/Key';
import Language from '@mui/icons-material/Language';
import Link from '@mui/icons-material/Link';
import LocalGroceryStore from '@mui/icons-material/LocalGroceryStore';
import LocalHospital from '@mui/icons-material/LocalHospital';
import LocalMall from '@mui/icons-material/LocalMall';
import LocalShipping from '@mui/icons-material/LocalShipping';
import Lock from '@mui/icons-material/Lock';
import Loyalty from '@mui/icons-material/Loyalty';
import Mail from '@mui/icons-material/Mail';
import MedicalServices from '@mui/icons-material/MedicalServices';
import Mic from '@mui/icons-material/Mic';
import MonitorHeart from '@mui/icons-material/MonitorHeart';
import Movie from '@mui/icons-material/Movie';
import Notifications from '@mui/icons-material/Notifications';
import Palette from '@mui/icons-material/Palette';
import Park from '@mui/icons-material/Park';
import Payments from '@mui/icons-material/Payments';
import PersonSearch from '@mui/icons-material/PersonSearch';
import Pets from '@mui/icons-material/Pets';
import PhotoCamera from '@mui/icons-material/PhotoCamera';
import PieChart from '@mui/icons-material/PieChart';
import Print from '@mui/icons-material/Print';
import Public from '@mui/icons-material/Public';
import QrCode from '@mui/icons-material/QrCode';
import QueryStats from '@mui/icons-material/QueryStats';
import RealEstateAgent from '@mui/icons-material/RealEstateAgent';
import ReceiptLong from '@mui/icons-material/ReceiptLong';
import Restaurant from '@mui/icons-material/Restaurant';
import Reviews from '@mui/icons-material/Reviews';
import Savings from '@mui/icons-material/Savings';
import ScheduleSend from '@mui/icons-material/ScheduleSend';
import School from '@mui/icons-material/School';
import Security from '@mui/icons-material/Security';
import Sell from '@mui/icons-material/Sell';
import Send from '@mui/icons-material/Send';
import SettingsSuggest from '@mui/icons-material/SettingsSuggest';
import Share from '@mui/icons-material/Share';
import ShoppingCart from '@mui/icons-material/ShoppingCart';
import ShowChart from '@mui/icons-material/ShowChart';
import Sms from '@mui/icons-material/Sms';
import Storage from '@mui/icons-material/Storage';
import Storefront from '@mui/icons-material/Storefront';
import Style from '@mui/icons-material/Style';
import SupportAgent from '@mui/icons-material/SupportAgent';
import TableView from '@mui/icons-material/TableView';
import TaskAlt from '@mui/icons-material/TaskAlt';
import Terminal from '@mui/icons-material/Terminal';
import Timeline from '@mui/icons-material/Timeline';
import TrendingUp from '@mui/icons-material/TrendingUp';
import Wifi from '@mui/icons-material/Wifi';
import Work from '@mui/icons-material/Work';
import type { ComponentType } from 'react';

/**
 * The least that an icon must accept to be drawn in the menu: an optional sx object. NavIcon sets
 * the size through it as fontSize, 24 by default, which works because Material icons are 1em wide
 * and high. A component that ignored sx would keep its own size. The built-in sections of the rail
 * use the same type for their icons.
 */
export type NavIconType = ComponentType<{ sx?: object }>;

/**
 * Groups and icons reach the picker in the order written here, because Object.entries keeps the
 * insertion order of string keys. A key that looks like a whole number, such as '404', would move
 * to the front. Menu entries refer to an icon by its key, so after a key is renamed or removed,
 * entries that use it fall back to their picture or the first character of their name. A key must
 * be unique across all groups, not just within its own. The test of this table expects 12 groups
 * and 98 keys, and its numbers have to change with the table.
 */
const tables: [group: string, icons: Record<string, NavIconType>][] = [
  [
    '办公协作',
    {
      business: Business,
      assignment: Assignment,
      event: Event,
      mail: Mail,
      forum: Forum,
      campaign: Campaign,
      'task-alt': TaskAlt,
      'fact-check': FactCheck,
    },
  ],
  [
    '数据分析',
    {
      insights: Insights,
      'bar-chart': BarChart,
      'pie-chart': PieChart,
      'trending-up': TrendingUp,
      'table-view': TableView,
      'query-stats': QueryStats,
      'monitor-heart': MonitorHeart,
      dashboard: Dashboard,
    },
  ],
  [
    '商品交易',
    {
      storefront: Storefront,
      'shopping-cart': ShoppingCart,
      inventory: Inventory,
      'local-shipping': LocalShipping,
      'receipt-long': ReceiptLong,
      sell: Sell,
      'qr-code': QrCode,
      loyalty: Loyalty,
    },
  ],
  [
    '客户服务',
    {
      'support-agent': SupportAgent,
      'headset-mic': HeadsetMic,
      'contact-phone': ContactPhone,
      groups: Groups,
      'person-search': PersonSearch,
      handshake: Handshake,
      reviews: Reviews,
      'help-center': HelpCenter,
    },
  ],
  [
    '财务人事',
    {
      'account-balance': AccountBalance,
      payments: Payments,
      savings: Savings,
      badge: Badge,
      work: Work,
      'schedule-send': ScheduleSend,
      approval: Approval,
      gavel: Gavel,
    },
  ],
  [
    '内容创意',
    {
      palette: Palette,
      'photo-camera': PhotoCamera,
      movie: Movie,
      mic: Mic,
      'edit-note': EditNote,
      'auto-awesome': AutoAwesome,
      style: Style,
      brush: Brush,
    },
  ],
  [
    '行业',
    {
      restaurant: Restaurant,
      'local-mall': LocalMall,
      'directions-car': DirectionsCar,
      school: School,
      'local-hospital': LocalHospital,
      agriculture: Agriculture,
      factory: Factory,
      'real-estate-agent': RealEstateAgent,
    },
  ],
  [
    '系统工具',
    {
      'settings-suggest': SettingsSuggest,
      cloud: Cloud,
      storage: Storage,
      hub: Hub,
      terminal: Terminal,
      extension: Extension,
      security: Security,
      link: Link,
    },
  ],
  [
    '应用与流程',
    {
      folder: Folder,
      'folder-shared': FolderShared,
      checklist: Checklist,
      'account-tree': AccountTree,
      'calendar-month': CalendarMonth,
      notifications: Notifications,
      bolt: Bolt,
      flag: Flag,
    },
  ],
  [
    '渠道运营',
    {
      language: Language,
      public: Public,
      share: Share,
      'ads-click': AdsClick,
      send: Send,
      sms: Sms,
      'data-object': DataObject,
      timeline: Timeline,
    },
  ],
  [
    '开发与设备',
    {
      'donut-large': DonutLarge,
      'show-chart': ShowChart,
      api: Api,
      code: Code,
      'desktop-windows': DesktopWindows,
      print: Print,
      wifi: Wifi,
      lock: Lock,
      key: Key,
      build: Build,
    },
  ],
  [
    '更多行业',
    {
      'medical-services': MedicalServices,
      construction: Construction,
      flight: Flight,
      'local-grocery-store': LocalGroceryStore,
      'fitness-center': FitnessCenter,
      hotel: Hotel,
      pets: Pets,
      park: Park,
    },
  ],
];

/** The icons that a team can give its menu entries, as its picker shows them. */
export const navIconGroups = tables.map(([group, icons]) => ({
  group,
  items: Object.entries(icons).map(([key, icon]) => ({ key, icon })),
}));

/**
 * Flattens the groups into pairs of key and icon: 11 groups of 8 and one of 10 give 98 entries. If
 * a key stood in two groups, the later icon would replace the earlier one here, while the picker
 * would still show both. A Map has no inherited names, so 'constructor' finds nothing, where a
 * plain object would return a function. The const assertion keeps each pair a tuple; typed as a
 * plain array, it would not fit the Map constructor. An icon imported under the name Map would
 * hide that constructor.
 */
const byKey = new Map(navIconGroups.flatMap(({ items }) => items.map(({ key, icon }) => [key, icon] as const)));

/**
 * Gives BarChart for 'bar-chart', for example. A missing key, an empty one and one that isn't in
 * the table all give undefined, not an error or a substitute icon, so the caller needs a fallback
 * of its own; NavIcon tests the result before it draws. The match is exact: nothing is trimmed or
 * converted to lower case, so 'Bar-Chart' isn't found.
 */
export const navIconForKey = (key: string | undefined): NavIconType | undefined => (key ? byKey.get(key) : undefined);
